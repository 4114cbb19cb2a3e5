import { Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { SettingsColumn, SettingsHint, SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { EmptyText, SectionHeader } from '#platform/ui-kit/controls/shell-parts.tsx';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import { TimeText } from '#platform/ui-kit/controls/time-text.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import type { AppVersion, VersionSource } from '#rarezaz/shared/app-console.ts';
import { LoadMoreButton } from './load-more-button.tsx';
import { plainVersionLabel } from './plain-version-label.ts';
import type { VersionActions } from './use-version-actions.ts';
import type { VersionHistory } from './use-version-history.ts';
import { VersionThumbnail } from './version-thumbnail.tsx';

export interface VersionListProps {
  readonly appId: string;
  readonly history: VersionHistory;
  readonly actions: VersionActions;
  readonly currentVersionNumber: number | null;
  readonly publishedVersionNumber: number | null;
  readonly thumbnails: boolean;
  readonly canRollBack: boolean;
}

export function VersionList(props: VersionListProps): ReactNode {
  const { appId, history, actions, currentVersionNumber, publishedVersionNumber, thumbnails, canRollBack } = props;
  const { versions, loadError } = history;
  const t = useTranslations('builder.versionPop');
  const error = loadError ?? actions.error;
  return (
    <SettingsColumn>
      <SectionHeader title={t('title')} action={<SettingsHint>{t('autoArchived')}</SettingsHint>} />
      {/* Sticky, because the row or page that failed may be far down the list. */}
      <SettingsNotice className="sticky top-0 z-10 -my-2 bg-shell-bg py-2">{error}</SettingsNotice>
      {versions === null && !error && <EmptyText>{t('loading')}</EmptyText>}
      {versions?.length === 0 && <EmptyText>{t('empty')}</EmptyText>}
      <ul className="flex flex-col gap-1.5">
        {versions?.map(version => (
          <VersionRow
            key={version.id}
            version={version}
            isCurrent={version.versionNumber === currentVersionNumber}
            isLive={version.versionNumber === publishedVersionNumber}
            actions={actions}
            canRollBack={canRollBack}
            thumbnail={thumbnails && <VersionThumbnail appId={appId} versionId={version.id} />}
          />
        ))}
      </ul>
      {history.hasMore && (
        <LoadMoreButton
          onLoadMore={history.loadMore}
          loading={history.loadingMore}
          // After a failure the button is still in view and would retry in a tight loop.
          loadsOnScroll={!loadError}
          label={t('loadMore')}
          loadingLabel={t('loading')}
        />
      )}
    </SettingsColumn>
  );
}

interface VersionRowProps {
  readonly version: AppVersion;
  readonly isCurrent: boolean;
  readonly isLive: boolean;
  readonly actions: VersionActions;
  readonly canRollBack: boolean;
  readonly thumbnail: ReactNode;
}

function VersionRow({ version, isCurrent, isLive, actions, canRollBack, thumbnail }: VersionRowProps): ReactNode {
  const t = useTranslations('builder.versionPop');
  const isBusy = actions.busy === version.id;
  const actionButton = (action: 'publish' | 'branch') => (
    <ShellButton
      size="sm"
      variant={action === 'publish' ? 'primary' : 'secondary'}
      title={t(`${action}Hint`)}
      disabled={actions.busy !== null || (action === 'branch' && !canRollBack)}
      onClick={() => actions[action](version)}
    >
      {t(isBusy ? `${action}ing` : action)}
    </ShellButton>
  );
  return (
    <li
      className={mergeClassNames(
        'group flex min-h-12 items-center gap-3 rounded-xl border bg-shell-surface px-3.5 py-2',
        isCurrent && 'border-shell-accent-line bg-shell-accent-soft',
      )}
    >
      {thumbnail}
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-1.5">
          <span className="mr-0.5 font-bold font-mono">v{version.versionNumber}</span>
          <VersionSourceBadge source={version.source} />
          {isCurrent && <Pill tone="accent">{t('current')}</Pill>}
          {isLive && <Pill tone="success">{t('live')}</Pill>}
          <TimeText value={version.createdAt} kind="relative" className="text-[11.5px] text-shell-muted" />
        </div>
        {version.label && (
          <SettingsHint title={version.label} className="mt-1 truncate">
            {plainVersionLabel(version.label)}
          </SettingsHint>
        )}
      </div>
      <div
        className={mergeClassNames(
          'flex gap-1.5',
          !isBusy && '[@media(hover:hover)]:group-[:not(:hover,:focus-within)]:opacity-0',
        )}
      >
        {!isLive && actionButton('publish')}
        {!isCurrent && actionButton('branch')}
      </div>
    </li>
  );
}

function VersionSourceBadge({ source }: { readonly source: VersionSource }): ReactNode {
  const t = useTranslations('builder.versionPop.source');
  return (
    <Pill className={source === 'theme' || source === 'ulvo' ? 'text-shell-accent-text' : undefined}>
      {source === 'ulvo' && <Sparkles size={11} />}
      {t(source)}
    </Pill>
  );
}
