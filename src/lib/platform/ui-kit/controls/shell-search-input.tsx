/*
 * A styled text input that passes its props on to the native element; `className` is taken out and
 * merged, so it adds to the defaults instead of replacing them.
 */
import type { ComponentProps, ReactNode } from 'react';
import { mergeClassNames } from '../merge-class-names.ts';

export function ShellSearchInput({ className, ...rest }: ComponentProps<'input'>): ReactNode {
  return (
    <input
      className={mergeClassNames(
        'h-7 min-w-0 rounded-full border bg-shell-surface px-3 text-[12.5px] text-shell-fg outline-none',
        'placeholder:text-shell-faint focus:border-shell-accent focus:shadow-shell-focus',
        className,
      )}
      {...rest}
    />
  );
}
