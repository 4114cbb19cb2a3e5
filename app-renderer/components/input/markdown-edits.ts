/** A text and its selection range. */
export interface Selected {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

/** Replaces the range from `start` to `end`. */
export interface TextEdit {
  readonly start: number;
  readonly end: number;
  readonly replacement: string;
  /** A position in the edited text. */
  readonly caret: number;
}

/** Wraps the selection in a marker. With an empty selection the caret ends up between the two markers. */
export function wrapSelection({ text, start, end }: Selected, mark: string): TextEdit {
  const selected = text.slice(start, end);
  return { start, end, replacement: mark + selected + mark, caret: end + mark.length * (selected ? 2 : 1) };
}

/** Puts a prefix before the line in which the selection starts. */
export function prefixLine({ text, start, end }: Selected, prefix: string): TextEdit {
  const lineStart = text.slice(0, start).lastIndexOf('\n') + 1;
  return { start: lineStart, end: lineStart, replacement: prefix, caret: end + prefix.length };
}
