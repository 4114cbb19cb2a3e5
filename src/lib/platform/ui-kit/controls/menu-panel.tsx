import { type ReactNode, useLayoutEffect } from 'react';
import { useRovingFocus } from '../hooks/use-roving-focus.ts';
import { mergeClassNames } from '../merge-class-names.ts';

export interface MenuPanelProps {
  readonly width: number;
  readonly onClose: () => void;
  /** Positions the panel. */
  readonly className: string;
  readonly children: ReactNode;
}

/**
 * The popup of a menu, whose children are its rows. Give each item `tabIndex={-1}`. Takes the focus while mounted, then
 * returns it to the opener.
 */
export function MenuPanel({ width, onClose, className, children }: MenuPanelProps): ReactNode {
  const roving = useRovingFocus<HTMLDivElement>();
  const menu = roving.ref;
  useLayoutEffect(() => {
    const panel = menu.current;
    const opener = document.activeElement;
    if (panel) openAbove(panel);
    panel?.scrollIntoView({ block: 'nearest' });
    panel?.querySelector<HTMLElement>('[tabindex="0"]')?.focus();
    return () => {
      if (panel?.contains(document.activeElement) && opener instanceof HTMLElement) opener.focus();
    };
  }, [menu]);
  // No dependency array: any render may have removed the item that had the focus.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) menu.current?.focus();
  });
  return (
    <div
      {...roving}
      role="menu"
      tabIndex={-1}
      onKeyDown={event => (event.key === 'Tab' ? onClose() : roving.onKeyDown(event))}
      style={{ width }}
      className={mergeClassNames(
        'host-shadow-pop absolute z-50 scroll-my-2 rounded-xl border bg-shell-surface p-1.5 text-[12.5px] text-shell-fg',
        className,
      )}
    >
      {children}
    </div>
  );
}

/** If there is no room below. Scrolling would put an item under the pointer, for the click that is to close the menu. */
function openAbove(panel: HTMLElement): void {
  const { bottom, height } = panel.getBoundingClientRect();
  const roomAbove = panel.offsetParent?.getBoundingClientRect().top ?? 0;
  if (bottom > innerHeight && roomAbove > height)
    Object.assign(panel.style, { top: 'auto', bottom: '100%', margin: '0 0 6px' });
}
