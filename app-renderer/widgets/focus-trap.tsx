import { type ReactNode, type RefObject, useEffect } from 'react';

const FIELDS = 'input, select, textarea';
const FOCUSABLE = `${FIELDS}, a[href], button, iframe, audio[controls], video[controls], [tabindex]`;

const tabStops = (panel: HTMLElement | null): HTMLElement[] =>
  [...(panel?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])].filter(
    element =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled, [inert] *') &&
      element.checkVisibility({ visibilityProperty: true }),
  );

interface FocusTrapProps {
  /** The element among the children that holds the focus. It needs `tabIndex={-1}`. */
  readonly panel: RefObject<HTMLElement | null>;
  readonly children: ReactNode;
}

/** Moves the focus into a panel, makes Tab wrap around inside it, and restores the focus on unmount. */
export function FocusTrap({ panel, children }: FocusTrapProps): ReactNode {
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null;
    const field = tabStops(panel.current).find(stop => stop.matches(FIELDS));
    // A closed Combobox opens on focus, and its list would cover the panel's buttons.
    (field && field.ariaExpanded !== 'false' ? field : panel.current)?.focus();
    return () => {
      // Removing the panel leaves the focus on the body, unless something else, such as a new page, has taken it.
      if (document.activeElement === document.body) opener?.focus();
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
