// The typewriter line of a thinking block: how fast it types, and which part of the text is visible.

const THINKING_TAIL_COLUMNS = 76;
export const THINKING_TICK_MS = 50;

/** The typed length after one more tick. The further behind the typewriter is, the faster it types. */
export function advanceTyped(typed: number, length: number): number {
  const behind = length - typed;
  if (behind <= 0) return typed;
  return Math.min(length, typed + (behind > 400 ? 24 : behind > 120 ? 8 : 2));
}

export interface ThinkingTail {
  /** The line being typed. */
  readonly line: string;
  /** The rest of the previous line, which `line` appears to overwrite. */
  readonly ghost: string;
}

/** Wraps the first `typed` UTF-16 code units of the text into lines and returns the last one. */
export function splitThinkingTail(text: string, typed: number): ThinkingTail {
  // Don't show half of a surrogate pair.
  const shown = text.slice(0, typed).replace(/[\uD800-\uDBFF]$/, '');
  let [previous, line, width] = ['', '', 0];
  for (const char of shown.replace(/\s+/g, ' ')) {
    const columns = columnsOf(char);
    if (width + columns > THINKING_TAIL_COLUMNS) [previous, line, width] = [line, '', 0];
    line += char;
    width += columns;
  }
  let [skippedWidth, skippedLength] = [0, 0];
  for (const char of previous) {
    if (skippedWidth >= width) break;
    skippedWidth += columnsOf(char);
    skippedLength += char.length;
  }
  return { line, ghost: previous.slice(skippedLength) };
}

const WIDE_CHAR = /^[\u1100-\u115F\u2E80-\uA4CF\uAC00-\uD7A3\uF900-\uFAFF\uFF00-\uFF60\uFFE0-\uFFE6]/;

/** True for CJK and fullwidth characters, which take two columns. */
const isWideChar = (char: string): boolean => WIDE_CHAR.test(char);

const columnsOf = (char: string): number => (isWideChar(char) ? 2 : 1);
