// The small views of agent activity that the host puts into an app's toolbar and status bar.
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { useNow } from '#platform/ui-kit/hooks/use-now.ts';
import { elapsedLabel, useRunningAgents } from './agent-activity.ts';

interface HostActivityButtonProps {
  /**
   * The caller owns this state; the button only reflects it and reports clicks.
   */
  readonly open: boolean;
  readonly onToggle: () => void;
}

/**
 * Shows a spinner and the elapsed time while an agent runs, and a still dot otherwise. The elapsed
 * time is keyed by the start of the run, so a new run mounts a fresh timer.
 */
export function HostActivityButton({ open, onToggle }: HostActivityButtonProps): ReactNode {
  const t = useTranslations('runtime.agentInspector');
  const { anyRunning, runStartedAt } = useRunningAgents();
  return (
    <button
      type="button"
      data-kivo-host-activity=""
      title={t('tabTooltip')}
      aria-pressed={open}
      onClick={onToggle}
      className="flex h-[28px] items-center gap-1.5 whitespace-nowrap rounded-md border px-2 text-xs hover:bg-muted aria-pressed:border-primary/50 aria-pressed:bg-accent aria-pressed:text-accent-foreground"
    >
      {anyRunning ? <BusySpinner /> : <ActivityDot active={false} />}
      {t('activity')}
      {runStartedAt !== undefined && <Elapsed key={runStartedAt} since={runStartedAt} />}
    </button>
  );
}

/**
 * The names come from the keys of a map, so an agent with two activities at once is listed only
 * once. Two agents a and b read as "a, b".
 */
export function RunningAgentsHint(): ReactNode {
  const t = useTranslations('runtime.agentInspector');
  const { anyRunning, runningTools } = useRunningAgents();
  // Renders nothing at all while idle, so the hint takes up no room in the bar.
  if (!anyRunning) return null;
  return (
    <span data-kivo-host-running="" className="flex items-center gap-1.5 whitespace-nowrap">
      <ActivityDot active />
      {t('runningHint', { name: [...runningTools.keys()].join(', ') })}
    </span>
  );
}

/**
 * Hidden from screen readers, so the text beside it has to carry the meaning. The pulse is left
 * out for users who ask for reduced motion.
 */
export function ActivityDot({ active }: { readonly active: boolean }): ReactNode {
  const color = active ? 'bg-primary motion-safe:animate-pulse' : 'bg-muted-foreground/50';
  return <span aria-hidden="true" className={`size-[6px] shrink-0 rounded-full ${color}`} />;
}

/** A component of its own, so that its timer runs only while an agent does. Key it by `since` to restart the timer. */
export function Elapsed({ since }: { readonly since: number }): ReactNode {
  // `since` is in epoch milliseconds like the clock it is subtracted from. A value ahead of that
  // clock shows 0s, because `elapsedLabel` doesn't go below zero.
  return <span className="tabular-nums">{elapsedLabel(useNow(1000) - since)}</span>;
}
