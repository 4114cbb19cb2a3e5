import { type ComponentProps, type ReactNode, useState } from 'react';
import { IconGlyph } from '../icons/icon-glyph.tsx';
import { mergeClassNames } from '../merge-class-names.ts';

export const BUTTON_VARIANTS = {
  primary: 'bg-shell-fg text-shell-bg hover:opacity-90',
  secondary: 'border border-shell-border-strong text-shell-fg hover:bg-shell-subtle',
  accent: 'bg-shell-accent text-white shadow-shell-mat-1 hover:bg-shell-accent-hover hover:shadow-shell-mat-2',
  ghost: 'text-shell-muted hover:bg-shell-subtle hover:text-shell-fg',
  danger: 'text-shell-danger hover:bg-shell-danger/10',
};

export const BUTTON_SIZES = {
  md: { withText: 'h-7 gap-1.5 px-3 font-semibold text-[12px]', iconOnly: 'size-7' },
  sm: { withText: 'h-[25px] gap-1.5 px-2.5 font-semibold text-[11.5px]', iconOnly: 'size-[25px]' },
  xs: { withText: 'h-6 gap-[5px] px-[11px] font-medium text-[11.5px]', iconOnly: 'size-6' },
};

/** For a `<button>` that looks like a link within a line of text. */
export const TEXT_BUTTON_CLASSES = 'font-semibold text-shell-fg underline-offset-2 hover:underline disabled:opacity-50';

export interface ShellButtonProps extends ComponentProps<'button'> {
  readonly variant?: keyof typeof BUTTON_VARIANTS;
  readonly size?: keyof typeof BUTTON_SIZES;
  /** For a button that shows only an icon. It then needs an `aria-label`. */
  readonly iconOnly?: boolean;
}

/** The button for the host's own screens; apps have their own themed one. */
export function ShellButton(props: ShellButtonProps): ReactNode {
  const { variant = 'secondary', size = 'md', iconOnly = false, className, type = 'button', ...rest } = props;
  // `disabled` drops the keyboard focus, and most buttons are disabled only while they carry out their own click.
  const [hasFocus, setHasFocus] = useState(false);
  const staysFocused = hasFocus && rest.disabled;
  return (
    <button
      type={type}
      onFocus={() => setHasFocus(true)}
      onBlur={() => setHasFocus(false)}
      className={mergeClassNames(
        'inline-flex shrink-0 items-center justify-center whitespace-nowrap rounded-full',
        'disabled:pointer-events-none disabled:opacity-50 aria-disabled:opacity-50',
        BUTTON_VARIANTS[variant],
        BUTTON_SIZES[size][iconOnly ? 'iconOnly' : 'withText'],
        className,
      )}
      {...rest}
      {...(staysFocused && { disabled: false, 'aria-disabled': true, onClick: event => event.preventDefault() })}
    />
  );
}

export function BackButton({ onClick, label }: { readonly onClick: () => void; readonly label: string }): ReactNode {
  return (
    <ShellButton variant="ghost" onClick={onClick} className="pr-2.5 pl-1.5">
      <IconGlyph name="arrow-left" size={15} />
      {label}
    </ShellButton>
  );
}
