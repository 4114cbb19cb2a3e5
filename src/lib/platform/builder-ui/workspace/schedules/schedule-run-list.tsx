import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { ownField } from '#base/records.ts';
import { StatusDot } from '#platform/ui-kit/controls/status.tsx';
import { TimeText } from '#platform/ui-kit/controls/time-text.tsx';
import type { ScheduledRun } from '#rarezaz/shared/app-console.ts';

const RUN_STATUSES = {
  running: { tone: 'accent', text: 'running' },
  ok: { tone: 'ok', text: 'ok' },
  skipped_no_credit: { tone: 'warn', text: 'skipped' },
  error: { tone: 'danger', text: 'error' },
} as const;

export function ScheduleRunList({ runs }: { readonly runs: readonly ScheduledRun[] }): ReactNode {
  const t = useTranslations('schedules.runs');
  if (runs.length === 0) return null;
  return (
    <details className="border-t pt-2 text-[11.5px]">
      <summary className="text-shell-muted">{t('title', { count: String(runs.length) })}</summary>
      <ul className="mt-1.5 flex flex-col gap-1">
        {runs.map((run, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: runs have no id, and their rows hold no state
          <RunRow key={index} run={run} />
        ))}
      </ul>
    </details>
  );
}

function RunRow({ run: { status, startedAt, durationMs, error } }: { readonly run: ScheduledRun }): ReactNode {
  const t = useTranslations('schedules.runs');
  const { tone, text } = ownField(RUN_STATUSES, status) ?? RUN_STATUSES.error;
  return (
    <li>
      <StatusDot tone={tone} size={6} pulsing={status === 'running'} className="text-shell-fg">
        <span>
          <TimeText value={startedAt} /> · {t(text)}
          {status === 'ok' && durationMs != null && ` · ${Math.round(durationMs / 1000)}s`}
        </span>
      </StatusDot>
      {status !== 'ok' && status !== 'running' && error && (
        <p title={error} className="select-text truncate pl-3 text-shell-danger">
          {error}
        </p>
      )}
    </li>
  );
}
