import { useRef, useState } from 'react';

/** A flag for marks such as "Saved", which turns itself off. Turning it on again restarts the timer. */
export function useFlash(durationMs = 1500): [isOn: boolean, set: (isOn: boolean) => void] {
  const [isOn, setIsOn] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const set = (value: boolean) => {
    clearTimeout(timer.current);
    setIsOn(value);
    if (value) timer.current = setTimeout(() => setIsOn(false), durationMs);
  };
  return [isOn, set];
}
