import { clamp } from '#base/clamp.ts';
import { once } from '#base/once.ts';
import { ExpressionError } from './expression-error.ts';
import { COMPARISONS, type Comparison, readKey, toDisplayText, toNumber, toText } from './values.ts';
import { built, counted, sizeOf, takeSteps } from './work.ts';

// The functions, methods and filters of the expression language. Nothing here throws, except when the work budget is
// exceeded.

export interface Builtin {
  /** Functions with side effects run only in the dispatch phase, never while rendering. */
  readonly sideEffect: boolean;
  readonly invoke: (args: readonly unknown[]) => unknown;
}

/** The longest list that `range` makes. */
const RANGE_MAX = 10_000;

export const BUILTINS: ReadonlyMap<string, Builtin> = new Map([
  ['range', { sideEffect: false, invoke: ([count]) => range(toNumber(count)) }],
  ['random', { sideEffect: true, invoke: () => Math.random() }],
  ['randomInt', { sideEffect: true, invoke: ([lo, hi]) => randomInt(toNumber(lo), toNumber(hi)) }],
] satisfies [string, Builtin][]);

function range(count: number): number[] {
  const length = clamp(Math.trunc(count) || 0, 0, RANGE_MAX);
  return Array.from({ length }, (_, index) => index);
}

function randomInt(lo: number, hi: number): number {
  return Number.isFinite(lo) && Number.isFinite(hi) && hi > lo ? lo + Math.floor(Math.random() * (hi - lo)) : 0;
}

export const MATH_CONSTANTS: ReadonlyMap<string, number> = new Map([
  ['PI', Math.PI],
  ['E', Math.E],
]);

/** Applied to the number conversions of their arguments. */
export const MATH_BUILTINS: ReadonlyMap<string, (...args: number[]) => number> = new Map([
  ['floor', Math.floor],
  ['ceil', Math.ceil],
  ['round', Math.round],
  ['trunc', Math.trunc],
  ['sign', Math.sign],
  ['abs', Math.abs],
  ['sqrt', Math.sqrt],
  ['pow', Math.pow],
  ['min', Math.min],
  ['max', Math.max],
] satisfies [string, (...args: number[]) => number][]);

/** A method's implementations for arrays and strings; other receivers yield undefined. */
interface Method {
  readonly list?: (list: readonly unknown[], ...args: unknown[]) => unknown;
  readonly text?: (text: string, ...args: unknown[]) => unknown;
  /** Takes as long for a large receiver as for a small one. */
  readonly isInstant?: boolean;
}

const size: Method = { list: list => list.length, text: text => text.length, isInstant: true };

export const ALLOWED_METHODS: ReadonlyMap<string, Method> = new Map([
  ['count', size],
  ['first', { list: list => list[0], isInstant: true }],
  ['last', { list: list => list.at(-1), isInstant: true }],
  ['sum', { list: sum }],
  ['avg', { list: (list, field) => (list.length === 0 ? 0 : sum(list, field) / list.length) }],
  ['filter', { list: filterByField }],
  ['map', { list: (list, field) => built(list.map(fieldReader(field))) }],
  ['length', size],
  ['concat', { list: (list, other) => (Array.isArray(other) ? built(list.concat(other)) : list) }],
  [
    'includes',
    {
      list: (list, item) => list.includes(sought(item, list)),
      text: (text, part) => text.includes(sought(toDisplayText(part), text)),
    },
  ],
  [
    'indexOf',
    {
      list: (list, item) => list.indexOf(sought(item, list)),
      text: (text, part) => text.indexOf(sought(toDisplayText(part), text)),
    },
  ],
  ['toLowerCase', { text: text => built(text).toLowerCase() }],
  ['toUpperCase', { text: text => built(text).toUpperCase() }],
  ['trim', { text: text => text.trim() }],
] satisfies [string, Method][]);

/** Charges for comparing a string with every element of a list, or wherever it fits into a text, and returns it. */
function sought<T>(item: T, place: readonly unknown[] | string): T {
  if (typeof item === 'string') {
    const places = typeof place === 'string' ? Math.max(0, sizeOf(place) - sizeOf(item)) : place.length;
    takeSteps(places * sizeOf(item));
  }
  return item;
}

/** Calls an allowed method on an evaluated receiver. */
export function callMethod(receiver: unknown, name: string, args: readonly unknown[]): unknown {
  const method = ALLOWED_METHODS.get(name);
  if (!method?.isInstant) counted(receiver);
  if (Array.isArray(receiver)) return method?.list?.(receiver, ...args);
  if (typeof receiver === 'string') return method?.text?.(receiver, ...args);
  return method === size ? 0 : undefined;
}

function fieldReader(field: unknown): (item: unknown) => unknown {
  const key = toText(field);
  return item => readKey(item, key);
}

function sum(list: readonly unknown[], field: unknown): number {
  const read = fieldReader(field);
  return list.reduce<number>((total, item) => total + toNumber(read(item) ?? 0), 0);
}

function filterByField(list: readonly unknown[], field: unknown, op: unknown, value: unknown): unknown[] {
  const read = fieldReader(field);
  if (op === 'contains') {
    const part = toText(value);
    return list.filter(item => {
      const text = read(item);
      return typeof text === 'string' && counted(text).includes(sought(part, text));
    });
  }
  if (typeof op !== 'string' || !Object.hasOwn(COMPARISONS, op)) return [];
  const compare = COMPARISONS[op as Comparison];
  return list.filter(item => compare(read(item), value));
}

export const FILTERS: ReadonlyMap<string, (value: unknown) => unknown> = new Map([
  ['currency', formatCurrency],
  ['number', formatNumber],
  ['date', value => (value ? formatDate(value) : '')],
  ['upper', value => built(toDisplayText(value)).toUpperCase()],
  ['lower', value => built(toDisplayText(value)).toLowerCase()],
  ['json', toJsonText],
  ['default', value => value ?? ''],
] satisfies [string, (value: unknown) => unknown][]);

// Created lazily: loading locale data is slower than everything else in this file.
const currencyFormat = once(
  () => new Intl.NumberFormat('zh-CN', { style: 'currency', currency: 'CNY', maximumFractionDigits: 0 }),
);
const numberFormat = once(() => new Intl.NumberFormat());

/** Non-numbers are returned unchanged. */
export function formatCurrency(value: unknown): unknown {
  return formatFinite(value, currencyFormat);
}

export function formatNumber(value: unknown): unknown {
  return formatFinite(value, numberFormat);
}

function formatFinite(value: unknown, format: () => Intl.NumberFormat): unknown {
  const number = toNumber(value);
  return Number.isFinite(number) ? format().format(number) : value;
}

/** An invalid date is returned as a string. An `Intl.DateTimeFormat` would keep the time zone in which it was created. */
export function formatDate(value: unknown): string {
  const time = new Date(typeof value === 'string' || Array.isArray(value) ? dateText(value) : toNumber(value));
  return Number.isNaN(time.getTime()) ? toText(value) : time.toLocaleDateString();
}

/** Parse a date without a time as local, not as UTC midnight, which is the previous day west of Greenwich. */
function dateText(value: string | unknown[]): string {
  const text = toText(value);
  return /^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00` : text;
}

/** A replacer function is slow. */
const STEPS_PER_JSON_VALUE = 10;

function toJsonText(value: unknown): string | undefined {
  try {
    // Charge every visit: a shared array is serialized once per reference.
    return JSON.stringify(value, (key, field) => {
      takeSteps(STEPS_PER_JSON_VALUE);
      counted(key);
      return counted(field);
    });
  } catch (error) {
    if (error instanceof ExpressionError) throw error;
    // A circular value has no JSON form.
    return undefined;
  }
}
