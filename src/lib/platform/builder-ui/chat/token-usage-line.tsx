/*
 * Shows a session's token usage as a single line, in a short or a detailed form that read the same
 * three records. While a turn is live, its pulsing figures take the place of those of the last
 * turn. The summary adds the live turn to the session total, whereas the detail lists it
 * separately.
 */
import type { ReactNode } from 'react';
import { useLocale, useTranslations } from 'use-intl';
import { formatCompact, formatCount } from '#platform/ui-kit/format/format-number.ts';
import type { TokenStats } from '#rarezaz/shared/builder.ts';
import { addTokenStats, cacheHitRate, tokenTotal } from '#rarezaz/shared/token-stats.ts';

interface TokenFigures {
  readonly stats: TokenStats;
  readonly lastTurn: TokenStats | null;
  readonly liveTurn: TokenStats | null;
}

const LINE = 'flex flex-wrap gap-x-3 px-1 text-shell-muted tabular-nums';
const PULSING = 'motion-safe:animate-pulse';

/** The session's token usage. `showDetail` (debug mode) splits it into input, output and cache. */
export function TokenUsageLine({ showDetail, ...figures }: TokenFigures & { readonly showDetail: boolean }): ReactNode {
  return showDetail ? <TokenDetail {...figures} /> : <TokenSummary {...figures} />;
}

function TokenSummary({ stats, lastTurn, liveTurn }: TokenFigures): ReactNode {
  const t = useTranslations('builder.chat.tokens');
  const locale = useLocale();
  const total = (of: TokenStats) => formatCount(tokenTotal(of), locale);
  // `stats` must not include the live turn yet, or it would be counted twice. A session at 1200
  // tokens with 300 in the live turn shows 1500.
  const session = liveTurn ? addTokenStats(stats, liveTurn) : stats;
  // Tests the combined figures, so the line appears during the very first turn as soon as that has
  // used tokens.
  if (tokenTotal(session) <= 0) return null;
  return (
    <p className={`${LINE} text-[11px]`}>
      <span className={liveTurn ? PULSING : ''}>
        {t('sessionSummary', { total: total(session), turns: session.turns })}
      </span>
      {lastTurn && !liveTurn && <span>{t('lastTurnSummary', { total: total(lastTurn) })}</span>}
    </p>
  );
}

function TokenDetail({ stats, lastTurn, liveTurn }: TokenFigures): ReactNode {
  const t = useTranslations('builder.chat.tokens');
  const className = `${LINE} font-mono text-[10px]`;
  // During the first turn `turns` is still 0, so the live figures are shown alone, without the
  // cumulative part.
  if (stats.turns === 0 && !liveTurn) return <p className={className}>{t('noTurns')}</p>;
  return (
    <p className={className}>
      {liveTurn && (
        <span title={t('liveTitle')} className={PULSING}>
          {t('live', turnFigures(liveTurn))}
        </span>
      )}
      {stats.turns > 0 && (
        <span title={t('cumulativeTitle')}>
          {t('cumulative', { ...turnFigures(stats), turns: stats.turns, cache: cacheHitRate(stats) ?? 0 })}{' '}
          {t('cumulativeBreakdown', { read: formatCompact(stats.cacheRead), write: formatCompact(stats.cacheCreate) })}
        </span>
      )}
      {lastTurn && !liveTurn && <span title={t('lastTitle')}>{t('last', turnFigures(lastTurn))}</span>}
    </p>
  );
}

function turnFigures(stats: TokenStats) {
  // An undefined rate becomes a dash, while a rate of 0 still reads "0%". The cumulative figures
  // override `cache` with the bare number, as their spread comes first.
  const rate = cacheHitRate(stats);
  return {
    input: formatCompact(stats.input),
    output: formatCompact(stats.output),
    cache: rate === undefined ? '—' : `${rate}%`,
  };
}
