import type { ComponentProps, ReactNode } from 'react';
import { IconGlyph } from '../icons/icon-glyph.tsx';
import { mergeClassNames } from '../merge-class-names.ts';

interface RowButtonProps extends ComponentProps<'button'> {
  readonly label: string;
  readonly icon: 'edit' | 'x';
}

/** An action on a row, which has the class `group`. Visible only while the row is hovered or has focus. */
export const RowButton = ({ label, icon, className, ...button }: RowButtonProps): ReactNode => (
  <button
    type="button"
    title={label}
    aria-label={label}
    {...button}
    className={mergeClassNames(
      'grid size-[24px] shrink-0 place-items-center rounded-[6px] text-shell-muted hover:text-shell-fg [@media(hover:hover)]:opacity-0 focus-visible:opacity-100 group-focus-within:opacity-100 group-hover:opacity-100',
      className,
    )}
  >
    <IconGlyph name={icon} size={13} />
  </button>
);
