/*
 * Shows a panel of menu entries next to a button that the caller renders. `ShellDropdownMenu` owns
 * the open state: the trigger toggles it, while the outside-dismiss hook, `MenuPanel` and the
 * entries share one `close` callback. The panel is mounted only while open. Each item goes to
 * `MenuEntry`, which picks a separator, a caption or a button by its `kind`.
 */
import { type ComponentProps, type ReactNode, useCallback, useState } from 'react';
import { useDismissOnOutside } from '../hooks/use-dismiss-on-outside.ts';
import { IconGlyph } from '../icons/icon-glyph.tsx';
import { mergeClassNames } from '../merge-class-names.ts';
import { MenuPanel } from './menu-panel.tsx';
import { RowButton } from './row-button.tsx';

/**
 * An item without `kind` is an action. `MenuEntry` relies on this: it rules out the other two
 * kinds and treats what remains as an action.
 */
export type ShellMenuItem =
  { readonly kind: 'separator' } | { readonly kind: 'label'; readonly label: ReactNode } | ShellMenuAction;

export interface ShellMenuAction {
  readonly kind?: 'action';
  /** For items that come and go while the menu is open. */
  readonly id?: string;
  readonly label: ReactNode;
  readonly icon?: ReactNode;
  readonly onSelect: () => void;
  /** When set, the item is a `menuitemradio`. */
  readonly checked?: boolean;
  readonly disabled?: boolean;
  readonly tone?: 'danger';
  /** Marks the one that is open now. */
  readonly current?: boolean;
  /** Further actions on what the item stands for. They leave the menu open. */
  readonly buttons?: readonly Pick<ComponentProps<typeof RowButton>, 'label' | 'icon' | 'onClick'>[];
}

interface MenuButtonProps {
  readonly 'aria-haspopup': 'menu';
  readonly 'aria-expanded': boolean;
  readonly onClick: () => void;
}

export interface ShellDropdownMenuProps {
  /** Renders the button that opens the menu, with these props. */
  readonly trigger: (button: MenuButtonProps) => ReactNode;
  readonly items: readonly ShellMenuItem[];
  /**
   * `end` pins the panel's right edge to the wrapper's right edge, so a panel wider than the
   * trigger extends to the left.
   */
  readonly align?: 'start' | 'end';
  readonly width?: number;
  readonly className?: string;
}

export function ShellDropdownMenu(props: ShellDropdownMenuProps): ReactNode {
  const { trigger, items, align = 'end', width = 220, className = '' } = props;
  const [open, setOpen] = useState(false);
  const close = useCallback(() => setOpen(false), []);
  // The ref covers the trigger as well as the panel, so a click on the trigger is inside and is
  // left to its own toggle.
  const wrapper = useDismissOnOutside<HTMLDivElement>(open, close);
  return (
    <div ref={wrapper} className={`relative [app-region:no-drag] ${className}`}>
      {trigger({ 'aria-haspopup': 'menu', 'aria-expanded': open, onClick: () => setOpen(!open) })}
      {open && (
        <MenuPanel
          width={width}
          onClose={close}
          className={mergeClassNames(
            'top-full mt-1.5 max-h-80 overflow-y-auto',
            align === 'end' ? 'right-0' : 'left-0',
          )}
        >
          {items.map((item, index) => (
            <MenuEntry key={('id' in item && item.id) || index} item={item} onClose={close} />
          ))}
        </MenuPanel>
      )}
    </div>
  );
}

function MenuEntry({ item, onClose }: { readonly item: ShellMenuItem; readonly onClose: () => void }): ReactNode {
  if (item.kind === 'separator') return <hr className="my-1.5" />;
  if (item.kind === 'label')
    return <div className="truncate px-2.5 py-1 font-medium text-[11px] text-shell-muted">{item.label}</div>;
  const { label, icon, onSelect, checked, disabled, tone, current, buttons } = item;
  const buttonProps = {
    disabled,
    tabIndex: -1,
    'aria-current': current || undefined,
    // Closing is requested first, so the menu closes even if `onSelect` throws.
    onClick() {
      onClose();
      onSelect();
    },
    className: mergeClassNames(
      'flex w-full items-center gap-2 rounded-lg px-2.5 py-1.5 text-left disabled:opacity-50',
      current && 'font-semibold',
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
  // Only `undefined` makes a plain item. `checked: false` still gives a `menuitemradio`, with
  // `aria-checked` false and no check mark.
  const button =
    checked === undefined ? (
      <button type="button" role="menuitem" {...buttonProps}>
        {content}
      </button>
    ) : (
      <button type="button" role="menuitemradio" aria-checked={checked} {...buttonProps}>
        {content}
      </button>
    );
  if (!buttons) return button;
  // The extra buttons sit beside the main one, because buttons can't be nested. `disabled` applies
  // to the main button only. Labels serve as keys, so they must differ within one item.
  return (
    <div role="none" className="group flex items-center">
      {button}
      {buttons.map(each => (
        <RowButton key={each.label} role="menuitem" tabIndex={-1} {...each} />
      ))}
    </div>
  );
}
