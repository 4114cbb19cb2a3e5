import { isPlainRecord, setOwnField } from '#base/records.ts';

type State = Readonly<Record<string, unknown>>;

/** The state key that is false until a session is first opened, which is when its app's `session.onCreate` runs. */
export const ON_CREATE_RAN = '__onCreateRan';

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
