import type { ReactNode } from 'react';
import { ShellButton, type ShellButtonProps } from '#platform/ui-kit/controls/shell-button.tsx';

/** Opens the draft: a desktop app in its own window, a web app in the browser. */
export interface RunAction {
  readonly start: () => void;
  /** Set if this host can't run the draft. */
  readonly disabledReason: string | undefined;
}

export function RunButton({ run, title, ...button }: ShellButtonProps & { readonly run: RunAction }): ReactNode {
  return (
    // The tooltip is on a wrapper because a disabled button gets no pointer events.
    <span data-once="" title={run.disabledReason ?? title} className="flex">
      <ShellButton {...button} disabled={run.disabledReason !== undefined} onClick={run.start} />
    </span>
  );
}
