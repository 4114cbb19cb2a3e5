/** The value of a JSON text; undefined for one that is missing or can't be read. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** True for a record of plain data, as parsed from JSON; false for lists, dates, files and every other kind of value. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** The record's own field of that name. Names from outside must never reach inherited members such as `constructor`. */
export function ownField<T>(record: Readonly<Record<string, T>> | null | undefined, name: string): T | undefined;
export function ownField(record: object, name: string): unknown;
export function ownField(record: object | null | undefined, name: string): unknown {
  if (record === undefined || record === null || !Object.hasOwn(record, name)) return undefined;
  return (record as Record<string, unknown>)[name];
}

/** The value at a chain of fields of an unchecked value; undefined as soon as a step is no record. */
export function fieldAt(value: unknown, ...names: string[]): unknown {
  let at = value;
  for (const name of names) at = isPlainRecord(at) ? ownField(at, name) : undefined;
  return at;
}

/** Sets an own field whatever its name: a plain assignment to `__proto__` would replace the record's prototype. */
export function setOwnField(record: object, name: string, value: unknown): void {
  if (name === '__proto__') {
    Object.defineProperty(record, name, { value, writable: true, enumerable: true, configurable: true });
  } else {
    (record as Record<string, unknown>)[name] = value;
  }
}
