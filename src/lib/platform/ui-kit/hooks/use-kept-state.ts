import { useState } from 'react';
import { keepValue, keptValue } from '../kept-values.ts';

/** For prompts and answers: state that outlives its component and the page. The setter also works after unmounting. */
export function useKeptState<Value>(key: string, initial: Value): [value: Value, set: (next: Value) => void] {
  const [value, setValue] = useState(() => keptValue(key, initial));
  const set = (next: Value) => {
    keepValue(key, next);
    setValue(() => next);
  };
  return [value, set];
}
