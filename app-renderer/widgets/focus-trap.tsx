import { type ReactNode, type RefObject, useEffect } from 'react';
import { focusableIn, isField, isTabStop, opensOnFocus } from '#platform/ui-kit/focus.ts';

const tabStops = (panel: HTMLElement | null): HTMLElement[] => (panel ? focusableIn(panel).filter(isTabStop) : []);

interface FocusTrapProps {
  /** The element among the children that holds the focus. It needs `tabIndex={-1}`. */
  readonly panel: RefObject<HTMLElement | null>;
  readonly children: ReactNode;
}

/** Moves the focus into a panel, makes Tab wrap around inside it, and restores the focus on unmount. */
export function FocusTrap({ panel, children }: FocusTrapProps): ReactNode {
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null;
    const field = tabStops(panel.current).find(isField);
    (field && !opensOnFocus(field) ? field : panel.current)?.focus();
    return () => {
      // Removing the panel leaves the focus on the body, unless something else, such as a new page, has taken it.
      if (document.activeElement !== document.body) return;
      // By now, another row of the opener's list may be selected.
      const selected = opener?.closest('[role=listbox]')?.querySelector<HTMLElement>('[aria-selected=true]');
      (selected ?? opener)?.focus();
    };
  }, [panel]);
  const focusStop = (index: number) => (tabStops(panel.current).at(index) ?? panel.current)?.focus();
  return (
    <>
      <FocusGuard onFocus={() => focusStop(-1)} />
      {children}
      <FocusGuard onFocus={() => focusStop(0)} />
    </>
  );
}

/** An invisible tab stop. A key handler would miss Tab presses inside an iframe or a media player. */
function FocusGuard({ onFocus }: { onFocus(): void }): ReactNode {
  // biome-ignore lint/a11y/noNoninteractiveTabindex lint/a11y/noStaticElementInteractions: passes the focus on at once
  return <span tabIndex={0} className="fixed" onFocus={onFocus} />;
}
