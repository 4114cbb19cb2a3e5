/*
 * Connects a turn to the real page: clock, timers, ids, notifications, and whether the user can
 * see the page and is online. The check and the wait share one test, so a wait ends just when the
 * check would pass, or on abort. Without a `document` that test passes at once, so the wait never
 * reaches the listeners.
 */
import { newActivityId } from '#base/ids.ts';
import { sleep } from '#platform/runtime/transport/reconnect.ts';
import { notifyTurnDone } from '#platform/runtime/turns/turn-notification.ts';

/** The page's clock, visibility, ids and notifications, so that tests can replace them. */
export interface ChatEnvironment {
  now(): number;
  /** Resolves after the delay, or as soon as the signal aborts. */
  sleepUnlessAborted(ms: number, signal: AbortSignal): Promise<void>;
  isVisibleAndOnline(): boolean;
  /** Also resolves when the signal aborts. */
  waitUntilVisibleAndOnline(signal: AbortSignal): Promise<void>;
  newClientId(): string;
  readonly notify: typeof notifyTurnDone;
}

export const pageEnvironment: ChatEnvironment = {
  now: () => Date.now(),
  sleepUnlessAborted: sleep,
  isVisibleAndOnline,
  waitUntilVisibleAndOnline,
  newClientId: newActivityId,
  notify: notifyTurnDone,
};

function isVisibleAndOnline(): boolean {
  // Only an explicit false counts as offline; an undefined `onLine` doesn't.
  return typeof document === 'undefined' || (document.visibilityState !== 'hidden' && navigator.onLine !== false);
}

async function waitUntilVisibleAndOnline(signal: AbortSignal): Promise<void> {
  const isOver = () => signal.aborted || isVisibleAndOnline();
  if (isOver()) return;
  // One abort removes all four listeners, including the one on the caller's signal, which can
  // outlive this wait.
  const listeners = new AbortController();
  await new Promise<void>(resolve => {
    const check = () => isOver() && resolve();
    const options = { signal: listeners.signal };
    document.addEventListener('visibilitychange', check, options);
    window.addEventListener('online', check, options);
    window.addEventListener('focus', check, options);
    signal.addEventListener('abort', check, options);
  });
  listeners.abort();
}
