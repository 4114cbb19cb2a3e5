import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { ownField } from '#base/records.ts';
import { mergeClassNames } from '../merge-class-names.ts';

export interface MenuPanelProps {
  readonly width: number;
  readonly onClose: () => void;
  /** Positions the panel. */
  readonly className: string;
  readonly children: ReactNode;
}

/** The popup of a menu. Takes the focus while mounted, then returns it to the opener. */
export function MenuPanel({ width, onClose, className, children }: MenuPanelProps): ReactNode {
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const panel = menu.current;
    const opener = document.activeElement;
    panel?.scrollIntoView({ block: 'nearest' });
    menuItemsOf(panel)[0]?.focus();
    return () => {
      if (panel?.contains(document.activeElement) && opener instanceof HTMLElement) opener.focus();
    };
  }, []);
  return (
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      onKeyDown={event => moveFocus(event, onClose)}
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

const menuItemsOf = (menu: HTMLElement | null): readonly HTMLElement[] => [
  ...(menu?.querySelectorAll<HTMLElement>('[role^=menuitem]:not(:disabled)') ?? []),
];

/** Arrow keys move the focus and wrap around; Tab closes the menu. */
function moveFocus(event: KeyboardEvent<HTMLElement>, onClose: () => void): void {
  if (event.key === 'Tab') onClose();
  const items = menuItemsOf(event.currentTarget);
  const at = items.indexOf(document.activeElement as HTMLElement);
  const targets: Readonly<Record<string, number>> = {
    ArrowDown: (at + 1) % items.length,
    ArrowUp: at <= 0 ? -1 : at - 1,
    Home: 0,
    End: -1,
  };
  const target = ownField(targets, event.key);
  if (target === undefined) return;
  event.preventDefault();
  items.at(target)?.focus();
}
