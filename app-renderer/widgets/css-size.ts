/** A length as stylesheets read it. A number means pixels. */
export const toCssSize = (size: string | number | undefined): string | undefined =>
  typeof size === 'number' ? `${size}px` : size;
