/*
 * Renders an app's picture at a given size and corner radius, falling back to text in a tile when
 * there is no image URL.
 */
import type { ReactNode } from 'react';
import { mergeClassNames } from '../merge-class-names.ts';

export interface AppIconProps {
  readonly name: string;
  readonly imageUrl?: string | null | undefined;
  readonly emoji?: string | null | undefined;
  /** Sets the size. */
  readonly className?: string;
  readonly rounded?: string;
  readonly textClassName?: string;
}

/** An app's image, else its emoji, else its initial. Decorative: callers show the name next to it. */
export function AppIcon(props: AppIconProps): ReactNode {
  const {
    name,
    imageUrl,
    emoji,
    className = 'size-9',
    rounded = 'rounded-[10px]',
    textClassName = 'text-[14px]',
  } = props;
  // An empty URL counts as none. An image that fails to load doesn't fall back to the emoji.
  if (imageUrl)
    return (
      <img
        src={imageUrl}
        alt=""
        className={mergeClassNames('shrink-0 bg-shell-subtle object-cover', rounded, className)}
      />
    );
  // Destructuring takes a whole code point, so a surrogate pair isn't split. A blank name yields
  // "?".
  const [initial = '?'] = name.trim().toUpperCase();
  return (
    <span
      aria-hidden="true"
      className={mergeClassNames(
        'grid shrink-0 place-items-center leading-none',
        emoji ? 'bg-shell-subtle' : 'bg-shell-accent font-bold text-white',
        rounded,
        className,
        textClassName,
      )}
    >
      {emoji || initial}
    </span>
  );
}
