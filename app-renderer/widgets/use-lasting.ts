import { useEffect, useState } from 'react';

/** Whether `value` has been true for at least `durationMs`, so that a note about a short wait doesn't flash. */
export function useLasting(value: boolean, durationMs: number): boolean {
  const [lasts, setLasts] = useState(false);
  useEffect(() => {
    if (!value) return;
    const timer = setTimeout(() => setLasts(true), durationMs);
    return () => {
      clearTimeout(timer);
      setLasts(false);
    };
  }, [value, durationMs]);
  return value && lasts;
}
