import { useState } from 'react';
import { keepValue, keptValue } from '../kept-values.ts';

type SetKeptState<Value> = (next: Value | ((before: Value) => Value)) => void;

/** State that outlives its component and the page. The setter also works after unmounting. */
export function useKeptState<Value>(key: string, initial: Value): [value: Value, set: SetKeptState<Value>] {
  const [value, setValue] = useState(() => keptValue(key, initial));
  const set: SetKeptState<Value> = next => {
    const now = next instanceof Function ? next(keptValue(key, initial)) : next;
    keepValue(key, now);
    setValue(() => now);
  };
  return [value, set];
}
