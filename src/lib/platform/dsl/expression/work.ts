import { ExpressionError } from './expression-error.ts';

// The work budget of one evaluation, counted in list elements. Nested projections multiply:
// `range(9999).map(range(9999).map(range(9999)))` would exhaust the process's memory.

const MAX_ELEMENTS = 5_000_000;
/** Strings count too, since `json` and "+" can build them from anything. */
const CHARACTERS_PER_ELEMENT = 16;

let depth = 0;
let remaining = 0;

/** Nested evaluations, such as the parameters of a query being read, share the outer budget. */
export function startWork(): void {
  if (depth++ === 0) remaining = MAX_ELEMENTS;
}

export function endWork(): void {
  depth--;
}

/**
 * Charges the budget for an array or string that is about to be traversed, or was just built, and returns it. `extra`
 * charges work that costs more than the value's size.
 */
export function counted<T>(value: T, extra = 0): T {
  if (depth > 0) {
    remaining -= extra;
    if (typeof value === 'string') remaining -= value.length / CHARACTERS_PER_ELEMENT;
    else if (Array.isArray(value)) remaining -= value.length;
    if (remaining < 0) throw new ExpressionError('Expression goes through too many elements');
  }
  return value;
}
