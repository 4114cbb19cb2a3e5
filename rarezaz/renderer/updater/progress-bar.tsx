import type { ReactNode } from 'react';
import { clamp } from '#base/clamp.ts';

export interface ProgressBarProps {
  /** From 0 to 1, or null for an indeterminate bar. */
  readonly value: number | null;
  /** The id of the element that names the bar. */
  readonly labelledBy: string;
}

export function ProgressBar({ value, labelledBy }: ProgressBarProps): ReactNode {
  const percent = value === null ? undefined : clamp(value, 0, 1) * 100;
  return (
    <div
      role="progressbar"
      aria-labelledby={labelledBy}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent && Math.round(percent)}
      className="h-1.5 shrink-0 overflow-hidden rounded-full bg-shell-border"
    >
      {/* Keyed, or the width would animate from two fifths when the size becomes known. */}
      {percent === undefined ? (
        <div key="indeterminate" className="host-indeterminate h-full w-2/5 rounded-full bg-shell-accent" />
      ) : (
        <div
          key="determinate"
          className="h-full rounded-full bg-shell-accent transition-[width] duration-300 ease-out"
          style={{ width: `${percent}%` }}
        />
      )}
    </div>
  );
}
