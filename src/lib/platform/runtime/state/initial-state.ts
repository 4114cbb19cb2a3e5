import { isPlainRecord, setOwnField } from '#base/records.ts';

type State = Readonly<Record<string, unknown>>;

/** Deep-merges an app's initial state under `state`. Existing values win, including null and arrays. */
export function mergeInitialState(defaults: State, state: State): Record<string, unknown> {
  const merged = { ...state };
  for (const [key, initial] of Object.entries(defaults)) {
    const present = merged[key];
    if (!Object.hasOwn(merged, key)) setOwnField(merged, key, initial);
    else if (isPlainRecord(initial) && isPlainRecord(present))
      setOwnField(merged, key, mergeInitialState(initial, present));
  }
  return merged;
}
