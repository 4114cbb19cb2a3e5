import { ExpressionError } from './expression-error.ts';

// The work budget of one evaluation. A step is about one node of the syntax tree or one list element. Nested projections
// multiply: `range(9999).map(range(9999).map(range(9999)))` would run for hours and exhaust the process's memory.

/** A page that computes for seconds holds up only its own app, so there the budget protects only the memory. */
const MAX_STEPS = 500_000_000;
/** For expressions that run on the host's thread, where all apps wait for them. */
export const HOST_STEPS = 1_000_000;

/** Strings count too, since `json` and "+" can build them from anything. */
const CHARACTERS_PER_STEP = 8;
/** What is built stays in memory, and takes longer than what is only read. */
const STEPS_PER_NEW_ELEMENT = 20;

let depth = 0;
let remaining = 0;

/** Nested evaluations, such as the parameters of a query being read, share the outer budget. */
export function startWork(steps = MAX_STEPS): void {
  if (depth++ === 0) remaining = steps;
}

export function endWork(): void {
  depth--;
}

export function takeSteps(steps: number): void {
  if (depth === 0) return;
  remaining -= steps;
  if (remaining < 0) throw new ExpressionError('Expression takes too many steps');
}

/** Charges for an array or string that is about to be read as a whole, and returns it. */
export function counted<T>(value: T): T {
  takeSteps(sizeOf(value));
  return value;
}

/**
 * Charges for an array, string or record with `fields` that is being built, and returns it. Call it before building a
 * string: V8 throws beyond its maximum length.
 */
export function built<T>(value: T, fields = 0): T {
  takeSteps(STEPS_PER_NEW_ELEMENT * (fields + sizeOf(value)));
  return value;
}

/** How many steps it takes to read a value as a whole. */
export function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length / CHARACTERS_PER_STEP;
  return Array.isArray(value) ? value.length : 0;
}
