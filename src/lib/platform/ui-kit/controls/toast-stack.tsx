import { type ReactNode, useEffect, useEffectEvent } from 'react';
import type { Toast, ToastVariant } from '#platform/runtime/state/store.ts';

export interface ToastStackProps {
  /** Oldest first. */
  readonly toasts: readonly Toast[];
  readonly onDismiss: (id: string) => void;
  /** A problem that is shown above the toasts for as long as it lasts. */
  readonly problem?: string | null;
}

const LIFETIME_MS = 3000;

const COLORS: Readonly<Record<ToastVariant, string>> = {
  info: 'bg-foreground text-background',
  success: 'bg-primary text-primary-foreground',
  error: 'bg-destructive text-destructive-foreground',
};

const TOAST = 'rounded-lg px-3.5 py-2.5 text-sm shadow-lg';

/** An app's toasts. The newest is dismissed whenever the list has been unchanged for `LIFETIME_MS`. */
export function ToastStack({ toasts, onDismiss, problem }: ToastStackProps): ReactNode {
  const dismissNewest = useEffectEvent(() => {
    const newest = toasts.at(-1);
    if (newest) onDismiss(newest.id);
  });
  useEffect(() => {
    if (toasts.length === 0) return;
    const timer = setTimeout(dismissNewest, LIFETIME_MS);
    return () => clearTimeout(timer);
  }, [toasts]);

  // Rendered even when empty: screen readers announce only changes to a live region that already exists.
  return (
    <div
      role="status"
      className="pointer-events-none fixed right-4 bottom-4 z-60 flex max-w-96 flex-col items-end gap-2"
    >
      {problem && <p className={`${TOAST} ${COLORS.error}`}>{problem}</p>}
      {toasts.map(({ id, message, variant, count }) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: a toast covers only the pointer's targets, and disappears by itself
        <p key={id} onClick={() => onDismiss(id)} className={`pointer-events-auto ${TOAST} ${COLORS[variant]}`}>
          {message}
          {count > 1 && <span className="ml-2 opacity-80">×{count}</span>}
        </p>
      ))}
    </div>
  );
}
