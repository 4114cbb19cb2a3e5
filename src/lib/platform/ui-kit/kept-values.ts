// What the user has typed but not sent, kept in the local storage: the page reloads whenever it leaves an app, and the
// host may quit. An app may have written there too, so a kept value is only ever shown, never sent on its own.
import { isPlainRecord, parseJson } from '#base/records.ts';

const STORAGE_KEY = 'kivo.unsent';

/** What was typed for apps and questions that are gone makes room for newer values. */
const MAX_STORED = 50;

/** The values that this page has set, also those for which the storage has no room. */
const values = new Map<string, unknown>();

export function keptValue<Value>(key: string, initial: Value): Value {
  const value = values.get(key) ?? storedValues().get(key);
  return typeof value === typeof initial ? (value as Value) : initial;
}

/** An empty text or record is forgotten. */
export function keepValue(key: string, value: unknown): void {
  values.set(key, value);
  const stored = storedValues();
  stored.delete(key);
  if (value !== '' && !(isPlainRecord(value) && Object.keys(value).length === 0)) stored.set(key, value);
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify([...stored].slice(-MAX_STORED)));
  } catch {
    // The storage is full. The value is lost only when the page reloads.
  }
}

/** The value set last comes last. */
function storedValues(): Map<string, unknown> {
  const entries = parseJson(localStorage.getItem(STORAGE_KEY));
  return new Map(Array.isArray(entries) ? entries.filter(entry => Array.isArray(entry) && entry[1]) : []);
}
