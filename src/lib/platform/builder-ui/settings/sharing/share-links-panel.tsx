import { type ReactNode, useId, useState } from 'react';
import { useTranslations } from 'use-intl';
import { SETTINGS_FIELD_CLASSES, SettingsHint, SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { SHARE_TTL_CHOICES, type ShareLink, type ShareTtl } from '#rarezaz/shared/app-console.ts';
import { type ShareLinks, useShareLinks } from './use-share-links.ts';

export interface ShareLinksPanelProps {
  readonly appId: string;
}

const TTL_TEXTS = { '14d': 'ttl14d', '30d': 'ttl30d', permanent: 'ttlPermanent' } as const;

/** Creates and revokes the links that open a private app. */
export const ShareLinksPanel = ({ appId }: ShareLinksPanelProps): ReactNode => (
  <AppShareLinks key={appId} appId={appId} />
);

function AppShareLinks({ appId }: ShareLinksPanelProps): ReactNode {
  const t = useTranslations('builder.share');
  const common = useTranslations('common');
  const share = useShareLinks(appId);
  const [ttl, setTtl] = useState<ShareTtl>('permanent');
  const createId = useId();
  return (
    <div className="flex flex-col gap-2.5 rounded-xl border bg-shell-bg p-3.5">
      <div>
        <h4 className="font-semibold text-[12px]">{t('heading')}</h4>
        <SettingsHint>{t('hint')}</SettingsHint>
      </div>
      <div className="flex items-center gap-2">
        <select
          value={ttl}
          aria-labelledby={createId}
          onChange={event => setTtl(event.target.value as ShareTtl)}
          className={SETTINGS_FIELD_CLASSES}
        >
          {SHARE_TTL_CHOICES.map(choice => (
            <option key={choice} value={choice}>
              {t(TTL_TEXTS[choice])}
            </option>
          ))}
        </select>
        <ShellButton id={createId} variant="primary" disabled={share.isCreating} onClick={() => share.create(ttl)}>
          {t('createLink')}
        </ShellButton>
      </div>
      <SettingsNotice>{share.error}</SettingsNotice>
      {share.links?.length ? (
        <ul className="flex flex-col gap-2.5">
          {share.links.map(link => (
            <LinkRow key={link.id} link={link} share={share} />
          ))}
        </ul>
      ) : (
        (share.links || share.isLoading) && <SettingsHint>{share.links ? t('empty') : common('loading')}</SettingsHint>
      )}
    </div>
  );
}

function LinkRow({ link, share }: { readonly link: ShareLink; readonly share: ShareLinks }): ReactNode {
  const t = useTranslations('builder.share');
  return (
    <li className="flex items-baseline gap-1.5 border-t pt-2.5">
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        {link.url ? (
          <input
            readOnly
            value={link.url}
            aria-label={t('heading')}
            onFocus={event => event.target.select()}
            className={`${SETTINGS_FIELD_CLASSES} font-mono`}
          />
        ) : (
          t('activeHidden')
        )}
        <SettingsHint>{link.expiresAt ? t('expires', { date: utcDate(link.expiresAt) }) : t('noExpiry')}</SettingsHint>
      </div>
      {link.url && (
        <ShellButton onClick={() => share.copy(link)}>{t(share.copiedId === link.id ? 'copied' : 'copy')}</ShellButton>
      )}
      <ShellButton variant="danger" onClick={() => share.revoke(link)}>
        {t('revoke')}
      </ShellButton>
    </li>
  );
}

/** "2026-03-14". Unlike `toISOString`, `toJSON` doesn't throw for an invalid date: it returns null. */
const utcDate = (time: string): string => new Date(time).toJSON()?.slice(0, 10) ?? '';
