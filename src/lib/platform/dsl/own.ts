// Documents come from strangers, and so do the names that index them: "constructor" or "toString" must find
// a member only where a document declares one. Everything that looks a name up in a record goes through here.

export type Rec = Record<string, unknown>;

/** True for a record as JSON knows it: an object that is neither null nor a list. */
export function isRec(value: unknown): value is Rec {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The record's own member of that name, or undefined. */
export function own<T>(record: Readonly<Record<string, T>> | null | undefined, name: string): T | undefined {
  return record && Object.hasOwn(record, name) ? record[name] : undefined;
}

/** The value at a chain of fields of an unchecked value; undefined as soon as a step is no record. */
export function get(value: unknown, ...names: string[]): unknown {
  let at = value;
  for (const name of names) at = isRec(at) ? own(at, name) : undefined;
  return at;
}
