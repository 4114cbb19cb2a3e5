/*
 * Lays out the settings of one app as a column of cards, from its stats down to its deletion. The
 * page holds no form state: each card gets the app's record and reports its changes through
 * `onPatch`, or through a callback of its own for the runtime appearance. The one state kept here
 * is whether the delete dialog is open.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { SettingsCard, SettingsColumn, SettingsRow } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import type { AppEditorProps } from '../api/service-copy.ts';
import { AppSlugEditor } from './app-slug-editor.tsx';
import { BasicInfoCard } from './basic-info-card.tsx';
import { DeleteAppDialog } from './delete-app-dialog.tsx';
import {
  type RuntimeAppearance,
  RuntimeAppearanceCard,
  type RuntimeAppearanceCardProps,
} from './runtime-appearance-card.tsx';
import { AppStatsGrid } from './sharing/app-stats-grid.tsx';
import { PublishAccessCard } from './sharing/publish-access-card.tsx';

export interface AppSettingsPageProps extends AppEditorProps {
  /**
   * Null if the owner has no username, in which case the slug editor shows a hint in place of its
   * form.
   */
  readonly ownerUsername: string | null;
  /**
   * Passed on to the card for publishing and access; the page itself doesn't publish.
   */
  readonly onPublish: () => void;
  /** The service has deleted the app. The caller leaves the screen. */
  readonly onDeleted: () => void;
  /**
   * Comes apart from the app's record and is saved through `onRuntimeAppearance`, not `onPatch`.
   */
  readonly runtimeAppearance: RuntimeAppearance;
  readonly onRuntimeAppearance: RuntimeAppearanceCardProps['onSaved'];
}

/** The Builder's Settings tab, which edits the service's record of the app. */
export function AppSettingsPage(props: AppSettingsPageProps): ReactNode {
  const { app, ownerUsername, onPatch, onPublish, onDeleted, runtimeAppearance, onRuntimeAppearance } = props;
  const t = useTranslations('console.detail.settings');
  // The dialog is mounted only while this is true, so each opening starts with an empty
  // confirmation text and no earlier failure. After a deletion it isn't reset here, as the caller
  // is expected to leave the screen.
  const [isDeleteOpen, setIsDeleteOpen] = useState(false);
  return (
    <SettingsColumn>
      <AppStatsGrid app={app} />
      <BasicInfoCard app={app} onPatch={onPatch} />
      <SettingsCard title={t('slugLabel')} sub={t(app.slugLocked ? 'slugLockedHint' : 'slugHint')}>
        <div className="py-3.5">
          <AppSlugEditor app={app} onPatch={onPatch} ownerUsername={ownerUsername} />
        </div>
      </SettingsCard>
      <RuntimeAppearanceCard appId={app.id} appearance={runtimeAppearance} onSaved={onRuntimeAppearance} />
      <PublishAccessCard app={app} onPatch={onPatch} onPublish={onPublish} />
      <SettingsCard title={t('dangerZone')} sub={t('dangerHint')} danger>
        <SettingsRow label={t('deleteApp')} hint={t('deleteHint')} last>
          <ShellButton variant="danger" onClick={() => setIsDeleteOpen(true)} className="border border-shell-danger/50">
            {t('deleteApp')}
          </ShellButton>
        </SettingsRow>
      </SettingsCard>
      {isDeleteOpen && (
        <DeleteAppDialog appId={app.id} name={app.name} onDeleted={onDeleted} onClose={() => setIsDeleteOpen(false)} />
      )}
    </SettingsColumn>
  );
}
