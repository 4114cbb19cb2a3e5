import { isPlainRecord } from '#base/records.ts';

/**
 * Far deeper than any real app. An untrusted document could nest thousands of levels and overflow the stack of a
 * recursive walk; SQLite rejects JSON of 1,000 levels.
 */
const MAX_LEVELS = 400;

/** The first field of a document that nests too deeply to be read, if any. */
export function tooDeeplyNestedField(document: unknown): string | undefined {
  if (!isPlainRecord(document)) return undefined;
  return Object.keys(document).find(name => nestsDeeperThan(document[name], MAX_LEVELS));
}

function nestsDeeperThan(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some(item => nestsDeeperThan(item, levels - 1));
}
