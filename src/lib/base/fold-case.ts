/** A text for searching without regard to case. `toLowerCase` turns "İ" into "i" and a combining dot. */
export const foldCase = (text: string): string => text.toLowerCase().replaceAll('\u0307', '');
