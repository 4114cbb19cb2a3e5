// Limits of an untrusted document, far above any real app. They are checked before anything else walks or validates it.
// A document that is installed must stay usable, so only its depth is checked again.
import { isPlainRecord } from '#base/records.ts';

/** Thousands of levels overflow the stack of a recursive walk; SQLite rejects JSON of 1,000 levels. */
const MAX_LEVELS = 400;
/** For a document that enters. Characters are those of all texts and field names. */
export const SIZE_LIMITS = { values: 250_000, chars: 16 * 1024 * 1024 };

export type DocumentFault = 'too deep' | 'too large';

/** The first field of a document that exceeds a limit, if any. */
export function faultyField(
  document: unknown,
  { values = Number.POSITIVE_INFINITY, chars = Number.POSITIVE_INFINITY, levels = MAX_LEVELS } = {},
): { readonly name: string; readonly fault: DocumentFault } | undefined {
  if (!isPlainRecord(document)) return undefined;
  const room = { values, chars };
  for (const name of Object.keys(document)) {
    const fault = findFault(document[name], levels, room);
    if (fault) return { name, fault };
  }
  return undefined;
}

function findFault(value: unknown, levels: number, room: { values: number; chars: number }): DocumentFault | undefined {
  room.values--;
  if (typeof value === 'string') room.chars -= value.length;
  if (room.values < 0 || room.chars < 0) return 'too large';
  if (typeof value !== 'object' || value === null) return undefined;
  if (levels === 0) return 'too deep';
  if (!Array.isArray(value)) for (const name of Object.keys(value)) room.chars -= name.length;
  for (const item of Object.values(value)) {
    const fault = findFault(item, levels - 1, room);
    if (fault) return fault;
  }
  return undefined;
}
