import { useRef, useState } from 'react';

/**
 * Runs one chain of actions at a time: while one lasts, `busy` is true and further calls do nothing. How it ends is the
 * business of whoever runs the actions.
 */
export function useBusy(): [busy: boolean, run: (start: () => Promise<void>) => void] {
  const [busy, setBusy] = useState(false);
  // Of two clicks in one moment the second comes before anything is drawn again.
  const running = useRef(false);
  const settle = (now: boolean) => {
    running.current = now;
    setBusy(now);
  };
  const run = (start: () => Promise<void>) => {
    if (running.current) return;
    settle(true);
    start().then(
      () => settle(false),
      () => settle(false),
    );
  };
  return [busy, run];
}
