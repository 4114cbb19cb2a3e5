/** `JSON.parse` that returns undefined for missing or invalid input. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** True for a plain object, as parsed from JSON; false for arrays, dates, files and everything else. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** Reads an own property. Untrusted names must never reach inherited members such as `constructor`. */
export function ownField<T>(record: Readonly<Record<string, T>> | null | undefined, name: string): T | undefined;
export function ownField(record: object, name: string): unknown;
export function ownField(record: object | null | undefined, name: string): unknown {
  if (record === undefined || record === null || !Object.hasOwn(record, name)) return undefined;
  return (record as Record<string, unknown>)[name];
}

/** Reads a nested property of an unvalidated value; undefined as soon as a step is not a plain object. */
export function fieldAt(value: unknown, ...names: string[]): unknown {
  let at = value;
  for (const name of names) at = isPlainRecord(at) ? ownField(at, name) : undefined;
  return at;
}

/** Defines an own property of any name: assigning to `__proto__` would replace the prototype. */
export function setOwnField(record: object, name: string, value: unknown): void {
  if (name === '__proto__') {
    Object.defineProperty(record, name, { value, writable: true, enumerable: true, configurable: true });
  } else {
    (record as Record<string, unknown>)[name] = value;
  }
}

// Lenient readers of unvalidated JSON: a value of the wrong type counts as empty.
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const recordOf = (value: unknown): Record<string, unknown> => (isPlainRecord(value) ? value : {});
export const recordsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isPlainRecord) : [];
