/** A text and its selection range. */
export interface Selected {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

/** The edited text and the new caret position. */
export interface Edited {
  readonly text: string;
  readonly caret: number;
}

/** Wraps the selection in a marker. With an empty selection the caret ends up between the two markers. */
export function wrapSelection({ text, start, end }: Selected, mark: string): Edited {
  const selected = text.slice(start, end);
  return {
    text: text.slice(0, start) + mark + selected + mark + text.slice(end),
    caret: end + mark.length * (selected ? 2 : 1),
  };
}

/** Puts a prefix before the line in which the selection starts. */
export function prefixLine({ text, start, end }: Selected, prefix: string): Edited {
  const lineStart = text.slice(0, start).lastIndexOf('\n') + 1;
  return { text: text.slice(0, lineStart) + prefix + text.slice(lineStart), caret: end + prefix.length };
}
