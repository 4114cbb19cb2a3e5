import { ExpressionError } from './expression-error.ts';

// Projections inside projections multiply: `range(9999).map(range(9999).map(range(9999)))` is one short line of an app
// that would fill the memory of the whole process. So one evaluation may go through so many elements and no more.

const MAX_ELEMENTS = 5_000_000;
/** Texts count too, since `json` and "+" make them from anything. */
const CHARACTERS_PER_ELEMENT = 16;

let running = 0;
let left = 0;

/** Evaluations that start inside another one, for the parameters of a query it reads, share its allowance. */
export function startWork(): void {
  if (running++ === 0) left = MAX_ELEMENTS;
}

export function endWork(): void {
  running--;
}

/**
 * Counts a list or a text that is about to be gone through, or was made, and gives it back. `extra` elements stand for
 * work that takes longer than its value shows.
 */
export function spend<T>(value: T, extra = 0): T {
  if (running > 0) {
    left -= extra;
    if (typeof value === 'string') left -= value.length / CHARACTERS_PER_ELEMENT;
    else if (Array.isArray(value)) left -= value.length;
    if (left < 0) throw new ExpressionError('Expression goes through too many elements');
  }
  return value;
}
