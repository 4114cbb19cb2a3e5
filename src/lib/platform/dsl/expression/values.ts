import { ownField } from '#base/records.ts';
import { AccessorRecord } from './context.ts';
import { built, counted } from './work.ts';

// Type conversions of expression values (JSON values plus undefined). They differ from JavaScript's: `String()` and
// `Number()` would call, or fail on, a record's own `toString` field.

/** Arrays nested deeper than this convert to "", so that data can't overflow the stack. */
const MAX_LIST_DEPTH = 200;

/** The text form of a value: absent gives "undefined", a record "[object Object]". */
export function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (typeof value !== 'object' || value === null) return String(value);
  return Array.isArray(value) ? listText(value, 0) : '[object Object]';
}

function listText(list: readonly unknown[], depth: number): string {
  if (depth === MAX_LIST_DEPTH) return '';
  return counted(list)
    .map(item => built(Array.isArray(item) ? listText(item, depth + 1) : toDisplayText(item)))
    .join(',');
}

/** Converts for display: undefined and null give "". */
export function toDisplayText(value: unknown): string {
  return value === undefined || value === null ? '' : toText(value);
}

export function toNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  if (typeof value !== 'object' || value === null) return Number(counted(value));
  return Array.isArray(value) ? Number(listText(value, 0)) : Number.NaN;
}

/** The field, element or code unit that a key names; absent where there is none. */
export function readKey(value: unknown, key: string): unknown {
  if (value === undefined || value === null) return undefined;
  if (value instanceof AccessorRecord) return value.read(key);
  return ownField(value, key);
}

/** Adds two values: strings and lists are joined, everything else is summed. */
export function add(left: unknown, right: unknown): unknown {
  if (typeof left === 'number' && typeof right === 'number') return left + right;
  if (typeof left === 'string' || typeof right === 'string') return join(toDisplayText(left), toDisplayText(right));
  if (isObject(left) || isObject(right)) return join(toText(left), toText(right));
  return toNumber(left) + toNumber(right);
}

function join(left: string, right: string): string {
  return built(left) + built(right);
}

export type Comparison = '==' | '!=' | '<' | '<=' | '>' | '>=';

export const COMPARISONS: Readonly<Record<Comparison, (left: unknown, right: unknown) => boolean>> = {
  '==': (left, right) => counted(left) === right,
  '!=': (left, right) => counted(left) !== right,
  '<': (left, right) => ordered(left, right, (a, b) => a < b),
  '<=': (left, right) => ordered(left, right, (a, b) => a <= b),
  '>': (left, right) => ordered(left, right, (a, b) => a > b),
  '>=': (left, right) => ordered(left, right, (a, b) => a >= b),
};

/** Two strings compare by code units, everything else as numbers. Lists and records count as their text forms. */
function ordered(left: unknown, right: unknown, compare: <T extends string | number>(a: T, b: T) => boolean): boolean {
  const a = isObject(left) ? toText(left) : left;
  const b = isObject(right) ? toText(right) : right;
  return typeof a === 'string' && typeof b === 'string' ? compare(counted(a), b) : compare(toNumber(a), toNumber(b));
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
