import { isPlainRecord } from '#base/records.ts';

/** Thousands of levels overflow the stack of a recursive walk; SQLite rejects JSON of 1,000 levels. */
const MAX_LEVELS = 400;

export interface SizeLimit {
  /** Of values at any depth. */
  readonly values?: number;
  /** Of all texts and field names. */
  readonly chars?: number;
  readonly levels?: number;
}

/** The first field of a record that exceeds a limit, if any. Without a limit, only a field that no walk can handle. */
export function exceedingField(
  record: unknown,
  { values = Number.POSITIVE_INFINITY, chars = Number.POSITIVE_INFINITY, levels = MAX_LEVELS }: SizeLimit = {},
): string | undefined {
  if (!isPlainRecord(record)) return undefined;
  const room = { values, chars };
  return Object.keys(record).find(name => exceeds(record[name], levels, room));
}

function exceeds(value: unknown, levels: number, room: { values: number; chars: number }): boolean {
  room.values--;
  if (typeof value === 'string') room.chars -= value.length;
  if (room.values < 0 || room.chars < 0) return true;
  if (typeof value !== 'object' || value === null) return false;
  if (levels === 0) return true;
  if (!Array.isArray(value)) for (const name of Object.keys(value)) room.chars -= name.length;
  return Object.values(value).some(item => exceeds(item, levels - 1, room));
}
