// What the user has typed but not sent, kept in the session storage: the page reloads whenever it leaves an app. An app
// may have written there too, so a kept value is only ever shown, never sent on its own.
import { parseJson } from '#base/records.ts';

const PREFIX = 'kivo.unsent.';

/** The values that this page has set, also those for which the storage has no room. */
const values = new Map<string, unknown>();

export function keptValue<Value>(key: string, initial: Value): Value {
  const value = values.get(key) ?? parseJson(sessionStorage.getItem(PREFIX + key));
  return typeof value === typeof initial ? (value as Value) : initial;
}

/** An empty text is forgotten. */
export function keepValue(key: string, value: unknown): void {
  values.set(key, value);
  try {
    if (value === '') sessionStorage.removeItem(PREFIX + key);
    else sessionStorage.setItem(PREFIX + key, JSON.stringify(value));
  } catch {
    // The storage is full. The value is lost only when the page reloads.
  }
}
