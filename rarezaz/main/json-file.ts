// Small files are read and written synchronously: changes can't race with each other, and a quit never cuts a write
// short.
import { readFileSync, renameSync, writeFileSync } from 'node:fs';

/** Undefined if the file is missing or damaged. */
export function readJsonFile(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/** Replaces the file atomically. `flush` makes that hold across a power cut too, at the cost of an fsync. */
export function writeJsonFile(path: string, value: unknown, { flush = false } = {}): void {
  const draft = `${path}.tmp`;
  writeFileSync(draft, JSON.stringify(value, null, 2), { mode: 0o600, flush });
  renameSync(draft, path);
}
