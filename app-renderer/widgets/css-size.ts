/** Converts a size to a CSS length. Numbers are pixels. */
export const toCssSize = (size: string | number | undefined): string | undefined =>
  typeof size === 'number' ? `${size}px` : size;
