import type { ContextFunctions, HostFunctions, SafeGlobals } from './boundary.ts';

type Callback = (...args: unknown[]) => void;

/** Timers are identified by number. The callbacks stay in the context and never see the host's timer objects. */
export function installTimers(
  startTimer: HostFunctions['startTimer'],
  stopTimer: HostFunctions['stopTimer'],
): Pick<ContextFunctions, 'fireTimer'> & {
  globals: Pick<SafeGlobals, 'setTimeout' | 'clearTimeout' | 'setInterval' | 'clearInterval' | 'queueMicrotask'>;
} {
  const timers: Record<number, { callback: Callback; args: unknown[]; repeat: boolean }> = Object.create(null);
  const settled = Promise.resolve();
  let count = 0;

  function start(callback: Callback, delay: unknown, args: unknown[], repeat: boolean): number {
    if (typeof callback !== 'function') throw new TypeError('The callback must be a function');
    const milliseconds = Number(delay) || 0;
    const timer = ++count;
    timers[timer] = { callback, args, repeat };
    try {
      startTimer(timer, milliseconds, repeat);
    } catch {
      throw new Error('The timer could not be started.');
    }
    return timer;
  }

  function clear(timer: unknown): void {
    const id = Number(timer);
    if (!timers[id]) return;
    delete timers[id];
    try {
      stopTimer(id);
    } catch {
      // A stack overflow, whose host error must not reach the body. `fireTimer` ignores the cleared timer anyway.
    }
  }

  return {
    fireTimer(timer) {
      const due = timers[timer];
      if (!due) return;
      if (!due.repeat) delete timers[timer];
      due.callback(...due.args);
    },
    globals: {
      setTimeout: (callback: Callback, delay: unknown, ...args: unknown[]) => start(callback, delay, args, false),
      setInterval: (callback: Callback, delay: unknown, ...args: unknown[]) => start(callback, delay, args, true),
      clearTimeout: clear,
      clearInterval: clear,
      queueMicrotask(callback: Callback) {
        if (typeof callback !== 'function') throw new TypeError('The callback must be a function');
        settled.then(() => {
          try {
            callback();
          } catch {
            // As with timer callbacks, there is no caller to report to.
          }
        });
      },
    },
  };
}
