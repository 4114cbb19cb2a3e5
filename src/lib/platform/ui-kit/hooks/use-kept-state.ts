import { useState } from 'react';

const kept = new Map<string, unknown>();

type SetKeptState<Value> = (next: Value | ((before: Value) => Value)) => void;

/**
 * State that outlives its component, so that leaving a screen loses nothing that the user typed there. It lasts until
 * the page closes. The setter also works after unmounting, for example once a request has been answered.
 */
export function useKeptState<Value>(key: string, initial: Value): [value: Value, set: SetKeptState<Value>] {
  const [value, setValue] = useState(() => keptValue(key, initial));
  const set: SetKeptState<Value> = next => {
    const now = next instanceof Function ? next(keptValue(key, initial)) : next;
    keepValue(key, now);
    setValue(() => now);
  };
  return [value, set];
}

export const keptValue = <Value>(key: string, initial: Value): Value =>
  kept.has(key) ? (kept.get(key) as Value) : initial;

/** For a component that isn't mounted now. */
export const keepValue = (key: string, value: unknown): void => void kept.set(key, value);
