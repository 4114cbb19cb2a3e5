import { type KeyboardEvent, type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { useDismissOnOutside } from '../hooks/use-dismiss-on-outside.ts';
import { IconGlyph } from '../icons/icon-glyph.tsx';
import { mergeClassNames } from '../merge-class-names.ts';

export type ShellMenuItem =
  { readonly kind: 'separator' } | { readonly kind: 'label'; readonly label: ReactNode } | ShellMenuAction;

export interface ShellMenuAction {
  readonly kind?: 'action';
  readonly label: ReactNode;
  readonly icon?: ReactNode;
  readonly onSelect: () => void;
  /** When set, the item is a `menuitemradio`. */
  readonly checked?: boolean;
  readonly disabled?: boolean;
  readonly tone?: 'danger';
}

export interface ShellDropdownMenuProps {
  /** Renders the control that opens the menu. */
  readonly trigger: (menu: { readonly open: boolean; readonly toggle: () => void }) => ReactNode;
  readonly items: readonly ShellMenuItem[];
  readonly align?: 'start' | 'end';
  readonly width?: number;
  readonly className?: string;
}

export function ShellDropdownMenu(props: ShellDropdownMenuProps): ReactNode {
  const { trigger, items, align = 'end', width = 220, className } = props;
  const [open, setOpen] = useState(false);
  const close = useCallback(() => setOpen(false), []);
  const wrapper = useDismissOnOutside<HTMLDivElement>(open, close);
  return (
    <div ref={wrapper} className={mergeClassNames('relative [app-region:no-drag]', className)}>
      {trigger({ open, toggle: () => setOpen(!open) })}
      {open && <Menu items={items} width={width} align={align} onClose={close} />}
    </div>
  );
}

interface MenuProps extends Required<Pick<ShellDropdownMenuProps, 'items' | 'align' | 'width'>> {
  readonly onClose: () => void;
}

function Menu({ items, align, width, onClose }: MenuProps): ReactNode {
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const panel = menu.current;
    const opener = document.activeElement;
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
        'host-shadow-pop absolute top-full z-50 mt-1.5 rounded-xl border bg-shell-surface p-1.5 text-[12.5px] text-shell-fg',
        align === 'end' ? 'right-0' : 'left-0',
      )}
    >
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: items have no id and are never reordered
        <MenuEntry key={index} item={item} onClose={onClose} />
      ))}
    </div>
  );
}

function MenuEntry({ item, onClose }: { readonly item: ShellMenuItem; readonly onClose: () => void }): ReactNode {
  if (item.kind === 'separator') return <hr className="my-1.5" />;
  if (item.kind === 'label')
    return <div className="truncate px-2.5 py-1 font-medium text-[11px] text-shell-muted">{item.label}</div>;
  const { label, icon, onSelect, checked, disabled, tone } = item;
  const buttonProps = {
    disabled,
    onClick() {
      onClose();
      onSelect();
    },
    className: mergeClassNames(
      'flex w-full items-center gap-2 rounded-lg px-2.5 py-1.5 text-left disabled:opacity-50',
      tone === 'danger' ? 'text-shell-danger hover:bg-shell-danger/10' : 'hover:bg-shell-subtle',
    ),
  };
  const content = (
    <>
      {icon && <span className="size-3.5 shrink-0 text-shell-muted">{icon}</span>}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {checked && <IconGlyph name="check" size={14} />}
    </>
  );
  return checked === undefined ? (
    <button type="button" role="menuitem" {...buttonProps}>
      {content}
    </button>
  ) : (
    <button type="button" role="menuitemradio" aria-checked={checked} {...buttonProps}>
      {content}
    </button>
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
  const target = Object.hasOwn(targets, event.key) ? targets[event.key] : undefined;
  if (target === undefined) return;
  event.preventDefault();
  items.at(target)?.focus();
}
