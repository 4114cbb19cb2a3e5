// Small layout pieces of the host's own screens.
import type { ReactNode } from 'react';
import { mergeClassNames } from '../merge-class-names.ts';

/**
 * `Value` links the options to the callback, so a caller with a union of string literals gets that
 * union back instead of a plain string.
 */
export interface PillToggleGroupProps<Value extends string> {
  readonly value: Value;
  /** Also called for a click on the selected option. */
  readonly onChange: (value: Value) => void;
  /**
   * Each `value` is also the React key, so it must be unique within the group.
   */
  readonly options: readonly {
    readonly value: Value;
    readonly label: string;
    readonly icon?: ReactNode;
    readonly title?: string;
  }[];
  /** Narrows the buttons' padding. */
  readonly dense?: boolean;
  readonly className?: string;
}

/**
 * Keeps no state of its own: a click only reports the option, and the highlight moves when the
 * parent passes the new `value`.
 */
export function PillToggleGroup<Value extends string>(props: PillToggleGroupProps<Value>): ReactNode {
  const { value, onChange, options, dense = false, className } = props;
  return (
    <div className={mergeClassNames('inline-flex gap-0.5 rounded-full border bg-shell-bg p-0.5', className)}>
      {options.map(option => {
        // If `value` matches none of the options, no button is shown as pressed.
        const isSelected = option.value === value;
        return (
          <button
            key={option.value}
            type="button"
            title={option.title}
            aria-pressed={isSelected}
            onClick={() => onChange(option.value)}
            className={mergeClassNames(
              'inline-flex items-center gap-1.5 whitespace-nowrap rounded-full py-[3px] font-semibold text-[11.5px]',
              dense ? 'px-1.5' : 'px-2.5',
              isSelected ? 'bg-shell-fg text-shell-bg' : 'text-shell-muted hover:text-shell-fg',
            )}
          >
            {option.icon}
            {option.label}
          </button>
        );
      })}
    </div>
  );
}

export interface SectionHeaderProps {
  readonly title: string;
  readonly count?: number | string;
  readonly action?: ReactNode;
  readonly className?: string;
}

/**
 * The count is compared with `undefined`, so a count of 0 is still shown. The action is pushed to
 * the right edge by its auto margin.
 */
export function SectionHeader({ title, count, action, className }: SectionHeaderProps): ReactNode {
  return (
    <div className={mergeClassNames('flex items-baseline gap-2', className)}>
      <h2 className="font-bold text-[13px]">{title}</h2>
      {count !== undefined && <span className="text-[12px] text-shell-muted">{count}</span>}
      {action && <div className="ml-auto">{action}</div>}
    </div>
  );
}

/**
 * The keys double as the allowed values of the `tone` prop, so a tone added here is accepted by
 * `ShellBanner` at once.
 */
const BANNER_TONES = {
  danger: 'border-shell-danger/30 bg-shell-danger/8 text-shell-danger',
  warning: 'border-shell-warn/30 bg-shell-warn/10 text-shell-warn',
  info: 'bg-shell-subtle text-shell-muted',
};

export interface ShellBannerProps {
  readonly tone?: keyof typeof BANNER_TONES;
  readonly children: ReactNode;
  /**
   * The dismiss button exists only when this is set; `dismissLabel` alone has no effect.
   */
  readonly onDismiss?: () => void;
  readonly dismissLabel?: string;
  readonly className?: string;
}

/**
 * The banner doesn't hide itself. It stays until the parent stops rendering it, so `onDismiss` has
 * to change the parent's state. `role="status"` makes it a polite live region.
 */
export function ShellBanner({ tone = 'danger', children, onDismiss, dismissLabel, className }: ShellBannerProps) {
  return (
    <div
      role="status"
      className={mergeClassNames(
        'flex items-start gap-3 rounded-xl border px-3.5 py-2.5 text-[12.5px]',
        BANNER_TONES[tone],
        className,
      )}
    >
      <div className="min-w-0 flex-1 break-words">{children}</div>
      {onDismiss && (
        <button type="button" onClick={onDismiss} className="shrink-0 font-semibold hover:underline">
          {dismissLabel ?? '×'}
        </button>
      )}
    </div>
  );
}

export interface ShellNavItemProps {
  readonly active?: boolean;
  /** Without it the row is a plain `div`. */
  readonly onClick?: () => void;
  readonly icon?: ReactNode;
  readonly children: ReactNode;
  readonly trailing?: ReactNode;
  readonly className?: string;
  readonly title?: string;
}

/** A row of a sidebar. */
export function ShellNavItem(props: ShellNavItemProps): ReactNode {
  const { active = false, onClick, icon, children, trailing, className, title } = props;
  // Attributes shared by the button and the `div`. Both states keep a border, transparent when
  // inactive, so a row doesn't change size when it becomes active. `aria-current` is left out,
  // rather than set to false, for inactive rows.
  const row = {
    title,
    'aria-current': active || undefined,
    className: mergeClassNames(
      'flex w-full items-center gap-[9px] rounded-[9px] border px-[9px] py-1.5 text-left text-[12.5px]',
      active
        ? 'bg-shell-surface font-semibold shadow-[0_1px_1px_#00000008]'
        : 'border-transparent text-shell-fg/85 hover:bg-shell-subtle',
      className,
    ),
  };
  // `min-w-0` lets the text shrink below its natural width, which `truncate` needs inside a flex
  // row. `trailing` is checked against null, so a 0 is shown.
  const content = (
    <>
      {icon && (
        <span className={mergeClassNames('size-3.5 shrink-0', active ? 'text-shell-fg/70' : 'text-shell-muted')}>
          {icon}
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {trailing != null && <span className="text-[11.5px] text-shell-muted">{trailing}</span>}
    </>
  );
  // A row with an action must be a real button to be reachable by keyboard. Adding or removing
  // `onClick` between renders changes the element type, so React remounts the row and any state
  // inside it is lost.
  return onClick ? (
    <button type="button" onClick={onClick} {...row}>
      {content}
    </button>
  ) : (
    <div {...row}>{content}</div>
  );
}

/** Centred text that fills the free space, for empty and loading states. */
export function EmptyText({ children }: { readonly children: ReactNode }): ReactNode {
  // `flex-1` fills the space only if the parent is a flex container.
  return <p className="grid flex-1 place-items-center p-6 text-center text-[13px] text-shell-muted">{children}</p>;
}

interface Content {
  readonly children: ReactNode;
  readonly className?: string;
}

/** The caption above a list. */
export function PanelCaption({ children, className }: Content): ReactNode {
  return <div className={mergeClassNames('font-bold text-[11px] text-shell-muted', className)}>{children}</div>;
}

/** The status bar at the bottom of a screen. */
export function FooterBar({ children, className }: Content): ReactNode {
  // `shrink-0` keeps the bar at its full 26px when the content above it takes up the height of a
  // flex column.
  return (
    <footer
      className={mergeClassNames(
        'flex h-[26px] shrink-0 items-center gap-3 whitespace-nowrap border-t px-3 text-[11.5px] text-shell-muted',
        className,
      )}
    >
      {children}
    </footer>
  );
}

/** One row of a `<dl>` that is a two-column grid, so that the longest label sets the column's width. */
export function DetailRow({ label, children }: { readonly label: string; readonly children: string }): ReactNode {
  // The row spans both columns and takes its tracks from the parent through `subgrid`, so it needs
  // that grid around it. `wrap-anywhere` lets a long value without spaces break instead of
  // widening the column.
  return (
    <div className="col-span-2 grid grid-cols-subgrid items-baseline text-[12px]">
      <dt className="min-w-[52px] text-shell-muted">{label}</dt>
      <dd className="wrap-anywhere">{children}</dd>
    </div>
  );
}
