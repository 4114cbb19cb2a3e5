/** A text with the selection in it. */
export interface Selected {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

/** The text after an edit, with the place where its writer goes on. */
export interface Edited {
  readonly text: string;
  readonly caret: number;
}

/** Puts a mark before and after the selection. Without one, the writer goes on between the two. */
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
