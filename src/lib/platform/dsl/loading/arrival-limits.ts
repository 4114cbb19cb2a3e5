// Limits of a document that arrives, far above any real app: beyond them, all apps would wait for this one. What is
// installed isn't checked again, or the user could no longer reach its data.
import { fieldAt } from '#base/records.ts';
import { exceedingField, type SizeLimit } from '../document/document-limits.ts';
import type { SlotPath } from './slots.ts';
import { eachAtPath } from './walk.ts';

const WHOLE: SizeLimit = { values: 250_000, chars: 5 * 1024 * 1024 };
/** The host reads it whenever it lists the apps, and builds menus from it. */
const META: SizeLimit = { values: 20_000, chars: 500_000 };

/** The longest text, or the most entries of a list or record, at each path. */
const LENGTHS: readonly (readonly [path: SlotPath, max: number])[] = [
  [['meta', 'id'], 100],
  [['meta', 'name'], 200],
  [['meta', 'name', '**'], 200],
  [['data', 'collections'], 300],
  [['data', 'collections', '**', 'unique'], 20],
  [['access', 'roles'], 500],
  [['session', 'titleHint', 'expression'], 10_000],
  [['operations'], 1000],
  [['operations', '**', 'paramsSchema'], 200],
  [['operations', '**', 'body'], 60_000],
];

/** The path of the first part that is too large, such as `operations.send.body`. */
export function oversizedPart(document: unknown): string | undefined {
  const field = exceedingField(document, WHOLE);
  if (field !== undefined) return field;
  const metaField = exceedingField(fieldAt(document, 'meta'), META);
  if (metaField !== undefined) return `meta.${metaField}`;
  let found: string | undefined;
  for (const [path, max] of LENGTHS) {
    eachAtPath(document, path, (_holder, _key, value, trail) => {
      if (lengthOf(value) > max) found ??= trail.slice(1);
    });
  }
  return found;
}

function lengthOf(value: unknown): number {
  if (typeof value === 'string') return value.length;
  return typeof value === 'object' && value !== null ? Object.keys(value).length : 0;
}
