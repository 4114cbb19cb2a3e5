import { isPlainRecord } from '#base/records.ts';
import { readKey } from '#platform/dsl/expression/values.ts';

type Rec = Record<string, unknown>;

/** Segments that no write path may hold: they lead out of the data, into what all records share. */
export const FORBIDDEN_PATH_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/** The value at a dotted path; undefined as soon as a step leads nowhere. */
export const readPath = (root: unknown, path: string): unknown => path.split('.').reduce(readKey, root);

/**
 * The record with the value set at a dotted path. Only the records and lists along the path are copied; everything else
 * is shared with the record given, which stays as it is. A forbidden path answers the very record given.
 */
export function setPathImmutable<R extends Readonly<Rec>>(root: R, path: string, value: unknown): R {
  const segments = path.split('.');
  if (segments.some(segment => FORBIDDEN_PATH_KEYS.has(segment))) return root;
  const copy = { ...root };
  writeAlong(copy, segments, value);
  return copy;
}

/**
 * Sets the value at a dotted path of a chain's scope, in place. The records below the scope are copied on the way, since
 * they may be shared with the session state.
 */
export function setPathMutable(root: Rec, path: string, value: unknown): void {
  const segments = path.split('.').filter(Boolean);
  if (segments.length === 0 || segments.some(segment => FORBIDDEN_PATH_KEYS.has(segment))) return;
  writeAlong(root, segments, value, { keepLists: false });
}

function writeAlong(root: Rec, segments: string[], value: unknown, { keepLists = true } = {}): void {
  let parent: Rec | unknown[] = root;
  for (const [index, segment] of segments.entries()) {
    // A list has only elements.
    if (Array.isArray(parent) && !/^(0|[1-9]\d*)$/.test(segment)) return;
    const fields = parent as Rec;
    if (index === segments.length - 1) {
      fields[segment] = value;
      return;
    }
    const child = fields[segment];
    parent = keepLists && Array.isArray(child) ? child.slice() : isPlainRecord(child) ? { ...child } : {};
    fields[segment] = parent;
  }
}
