import { type ReactNode, useEffect, useEffectEvent } from 'react';
import type { Toast, ToastVariant } from '#platform/runtime/state/store.ts';

export interface ToastStackProps {
  /** In order of arrival. */
  readonly toasts: readonly Toast[];
  readonly onDismiss: (id: string) => void;
}

const LIFETIME_MS = 3000;

const COLORS: Readonly<Record<ToastVariant, string>> = {
  info: 'bg-foreground text-background',
  success: 'bg-primary text-primary-foreground',
  error: 'bg-destructive text-destructive-foreground',
};

/** Shows an app's short messages over its page. They leave one by one, the newest first, once nothing has changed for a while. */
export function ToastStack({ toasts, onDismiss }: ToastStackProps): ReactNode {
  const dismissNewest = useEffectEvent(() => {
    const newest = toasts.at(-1);
    if (newest) onDismiss(newest.id);
  });
  useEffect(() => {
    if (toasts.length === 0) return;
    const timer = setTimeout(dismissNewest, LIFETIME_MS);
    return () => clearTimeout(timer);
  }, [toasts]);

  // Always there: screen readers announce only what comes into a region that they know.
  return (
    <div
      role="status"
      className="pointer-events-none fixed right-4 bottom-4 z-50 flex max-w-96 flex-col items-end gap-2"
    >
      {toasts.map(({ id, message, variant, count }) => (
        <p key={id} className={`pointer-events-auto rounded-lg px-3.5 py-2.5 text-sm shadow-lg ${COLORS[variant]}`}>
          {message}
          {count > 1 && <span className="ml-2 opacity-80">×{count}</span>}
        </p>
      ))}
    </div>
  );
}
