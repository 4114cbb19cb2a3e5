import type { ReactNode } from 'react';
import { useLocale, useTranslations } from 'use-intl';
import { FooterBar } from '#platform/ui-kit/controls/shell-parts.tsx';
import { StatusDot, StatusText } from '#platform/ui-kit/controls/status.tsx';
import { formatCompact } from '#platform/ui-kit/format/format-number.ts';
import { formatRelativeDate } from '#platform/ui-kit/format/format-relative-date.ts';
import { useNow } from '#platform/ui-kit/hooks/use-now.ts';
import type { AppWorkspace } from '#rarezaz/shared/app-console.ts';
import type { TokenStats } from '#rarezaz/shared/builder.ts';
import { cacheHitRate, tokenTotal } from '#rarezaz/shared/token-stats.ts';
import type { LoadedDraft } from './preview/load-draft.ts';
import type { BuilderDraft } from './use-builder-draft.ts';

export interface BuilderStatusBarProps {
  readonly draft: BuilderDraft;
  readonly loaded: LoadedDraft;
  /** As shown by the chat. */
  readonly tokenStats: TokenStats;
  readonly workspace: AppWorkspace | null;
  readonly isDebugging: boolean;
}

export function BuilderStatusBar(props: BuilderStatusBarProps): ReactNode {
  const { draft, loaded, tokenStats, workspace, isDebugging } = props;
  const t = useTranslations('rarezaz.builder.status');
  const locale = useLocale();
  const now = useNow();
  const { opened, syncedAt } = draft;
  const degradedCount = loaded.kind === 'loaded' ? loaded.degraded.length : 0;
  const rate = cacheHitRate(tokenStats);
  return (
    <FooterBar>
      <StatusDot tone="ok">{t('runtime')}</StatusDot>
      {degradedCount > 0 && (
        <StatusText tone="warn" title={t('degradedHint', { version: opened.app.minHostVersion })}>
          {t('degraded', { count: degradedCount })}
        </StatusText>
      )}
      {workspace && <PublicationStatus versionNumber={workspace.publishedVersionNumber} />}
      {syncedAt && <span>{t('synced', { time: formatRelativeDate(syncedAt, locale, now) })}</span>}
      {isDebugging && rate !== undefined && (
        <span
          title={t('cacheRateHint', {
            read: formatCompact(tokenStats.cacheRead),
            write: formatCompact(tokenStats.cacheCreate),
            input: formatCompact(tokenStats.input),
            output: formatCompact(tokenStats.output),
          })}
        >
          {t('cacheRate', { rate })}
        </span>
      )}
      <span className="ml-auto tabular-nums">{t('tokens', { tokens: formatCompact(tokenTotal(tokenStats)) })}</span>
    </FooterBar>
  );
}

function PublicationStatus({ versionNumber }: { readonly versionNumber: number | null }): ReactNode {
  const t = useTranslations('console.card');
  if (versionNumber === null) return <span>{t('statusDraft')}</span>;
  return <span className="text-shell-ok">{`${t('statusPublished')} · v${versionNumber}`}</span>;
}
