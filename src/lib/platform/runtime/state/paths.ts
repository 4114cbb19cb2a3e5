import { isPlainRecord } from '#base/records.ts';
import { readKey } from '#platform/dsl/expression/values.ts';

type Rec = Record<string, unknown>;

/** Path segments that would allow prototype pollution. */
export const FORBIDDEN_PATH_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/** The value at a dotted path, or undefined if a segment is missing. */
export const readPath = (root: unknown, path: string): unknown => path.split('.').reduce(readKey, root);

/** Whether a dotted path is the other one, or lies in it. */
export const isWithin = (path: string, outer: string): boolean => `${path}.`.startsWith(`${outer}.`);

/** The dotted paths that a text mentions, such as "state.form.name", among other words. */
export const pathsIn = (text: string): readonly string[] => text.split(/[^\p{L}\p{N}_$.]+/u);

/**
 * Returns a copy of `root` with the value set at a dotted path. Only the objects and arrays along the path are copied.
 * For a forbidden path it returns `root` itself.
 */
export function setPathImmutable<R extends Readonly<Rec>>(root: R, path: string, value: unknown): R {
  const segments = path.split('.');
  if (segments.some(segment => FORBIDDEN_PATH_KEYS.has(segment))) return root;
  const copy = { ...root };
  writeAtSegments(copy, segments, value);
  return copy;
}

/**
 * Sets the value at a dotted path of a chain's scope, in place. Nested objects along the path are copied, since they
 * may be shared with the session state.
 */
export function setPathMutable(root: Rec, path: string, value: unknown): void {
  const segments = path.split('.').filter(Boolean);
  if (segments.length === 0 || segments.some(segment => FORBIDDEN_PATH_KEYS.has(segment))) return;
  writeAtSegments(root, segments, value, { keepLists: false });
}

function writeAtSegments(root: Rec, segments: string[], value: unknown, { keepLists = true } = {}): void {
  let parent: Rec | unknown[] = root;
  for (const [index, segment] of segments.entries()) {
    // Arrays accept only index segments.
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
