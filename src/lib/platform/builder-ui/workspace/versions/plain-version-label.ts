/** A heading or list marker at the start of a line. */
const LINE_MARKER = /^[^\S\r\n]*(?:#{1,6}|[-*•]|\d+\.)\s/gm;

/** Turns a version's Markdown label into one line of plain text. */
export const plainVersionLabel = (label: string): string =>
  label
    .replace(/\*\*|`/g, '')
    .replace(LINE_MARKER, '')
    .replace(/\s+/g, ' ')
    .trim();
