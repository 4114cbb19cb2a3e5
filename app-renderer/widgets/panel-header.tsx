import type { ReactNode } from 'react';

interface PanelHeaderProps {
  readonly closeLabel: string;
  /** Without it the header has no close button. */
  readonly onClose: (() => void) | undefined;
  readonly children: ReactNode;
}

/** The header row of a panel that the host shows beside or above an app. */
export function PanelHeader({ closeLabel, onClose, children }: PanelHeaderProps): ReactNode {
  return (
    <div className="flex shrink-0 items-center justify-between gap-2 border-b px-3 py-2">
      {children}
      {onClose && (
        <button
          type="button"
          aria-label={closeLabel}
          title={closeLabel}
          onClick={onClose}
          className="ml-auto size-6 rounded text-muted-foreground hover:bg-muted hover:text-foreground"
        >
          ×
        </button>
      )}
    </div>
  );
}
