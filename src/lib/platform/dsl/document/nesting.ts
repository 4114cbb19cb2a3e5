import { isPlainRecord } from '#base/records.ts';

/**
 * Far more levels of lists and records than any app has. A stranger's document may have thousands, which would exhaust
 * the stack of whatever goes through it; the database reads no JSON of 1,000.
 */
const MAX_LEVELS = 400;

/** The first field of a document that nests too deeply to be read, if any. */
export function overnestedField(document: unknown): string | undefined {
  if (!isPlainRecord(document)) return undefined;
  return Object.keys(document).find(name => nestsBeyond(document[name], MAX_LEVELS));
}

function nestsBeyond(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some(item => nestsBeyond(item, levels - 1));
}
