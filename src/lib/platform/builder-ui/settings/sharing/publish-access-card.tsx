import { type ReactNode, useContext, useState } from 'react';
import { useTranslations } from 'use-intl';
import { patchApp } from '#platform/builder-ui/api/app-api.ts';
import type { AppEditorProps } from '#platform/builder-ui/api/service-copy.ts';
import {
  SegmentedControl,
  SettingsCard,
  SettingsHint,
  SettingsNotice,
  SettingsRow,
  SettingsSwitch,
} from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { publicBaseUrl } from '#platform/ui-kit/public-base-url.ts';
import type { AppFields, AppVisibility } from '#rarezaz/shared/app-console.ts';
import { PublicSharingContext, RemixEnabledContext } from './availability.ts';
import { CopyLinkButton } from './copy-link-button.tsx';
import { ShareLinksPanel } from './share-links-panel.tsx';

export interface PublishAccessCardProps extends AppEditorProps {
  readonly onPublish: () => void;
}

export function PublishAccessCard({ app, onPatch, onPublish }: PublishAccessCardProps): ReactNode {
  const t = useTranslations('console.detail.share');
  return (
    <SettingsCard title={t('publishType')}>
      {app.published ? (
        <AccessRows app={app} onPatch={onPatch} />
      ) : (
        <div className="flex items-center justify-between gap-4 py-3.5">
          <SettingsHint>{t('notPublished')}</SettingsHint>
          <ShellButton variant="primary" onClick={onPublish}>
            {t('goPublish')}
          </ShellButton>
        </div>
      )}
    </SettingsCard>
  );
}

function AccessRows({ app, onPatch }: AppEditorProps): ReactNode {
  const t = useTranslations('console.detail');
  const hasPublicSharing = useContext(PublicSharingContext);
  const offersRemix = useContext(RemixEnabledContext) && hasPublicSharing;
  const [failure, setFailure] = useState<{ readonly visibility: AppVisibility; readonly text: string }>();

  const save = (fields: AppFields) => onPatch(fields, patchApp(app.id, fields));

  async function changeVisibility(visibility: AppVisibility): Promise<void> {
    if (visibility === app.visibility) return;
    setFailure(undefined);
    const result = await save(visibility === 'private' ? { visibility, isOpenSource: false } : { visibility });
    const text = t(result === 'public_restricted' ? 'share.publicRestricted' : 'share.visibilityFailed');
    setFailure(result === true ? undefined : { visibility, text });
  }

  return (
    <>
      <SettingsRow label={t('share.whoCanAccess')} hint={t('share.whoCanAccessHint')}>
        <SegmentedControl
          value={app.visibility}
          onChange={changeVisibility}
          options={[
            { value: 'public', label: t('share.public') },
            { value: 'private', label: t('share.private') },
          ]}
        />
        {/* The change may have taken place, and only its answer been lost. */}
        <SettingsNotice>{failure?.visibility !== app.visibility && failure?.text}</SettingsNotice>
      </SettingsRow>
      {app.visibility === 'private' ? (
        <div className="py-3.5">
          <h3 className="font-semibold">{t('share.linksTitle')}</h3>
          <SettingsHint className="mt-0.5 mb-3">{t('share.linksSub')}</SettingsHint>
          <ShareLinksPanel appId={app.id} />
        </div>
      ) : (
        <>
          <SettingsRow label={t('overview.publicLink')} last={!offersRemix}>
            <CopyLinkButton url={`${publicBaseUrl()}/apps/${app.id}`} />
          </SettingsRow>
          {offersRemix && (
            <SettingsRow label={t('share.allowRemix')} hint={t('share.allowRemixHint')} last>
              <SettingsSwitch
                on={app.isOpenSource}
                label={t('share.allowRemix')}
                onChange={isOpenSource => save({ isOpenSource })}
              />
            </SettingsRow>
          )}
        </>
      )}
    </>
  );
}
