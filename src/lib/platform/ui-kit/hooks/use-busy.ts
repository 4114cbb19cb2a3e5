import { useRef, useState } from 'react';

/**
 * Runs one action at a time: while it is pending, `busy` is true and further calls are ignored. A rejection that the
 * action doesn't handle itself ends up in the log.
 */
export function useBusy(): [busy: boolean, run: (start: () => Promise<unknown>) => void] {
  const [busy, setBusy] = useState(false);
  // A ref too, because the second click of a double click can arrive before the re-render.
  const running = useRef(false);
  const settle = (now: boolean) => {
    running.current = now;
    setBusy(now);
  };
  const run = (start: () => Promise<unknown>) => {
    if (running.current) return;
    settle(true);
    void start().finally(() => settle(false));
  };
  return [busy, run];
}
