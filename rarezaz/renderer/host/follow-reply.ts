import { errorMessage } from '#base/error-message.ts';
import type { HostEvent } from '#rarezaz/shared/api.ts';
import { onHostEvent } from '#rarezaz/shared/invoke-host.ts';

/** Sets the text of the error banner; null hides it. */
export type SetError = (update: (shown: string | null) => string | null) => void;

/**
 * Loads a reply now and after each of the events, until the returned function is called. Only the newest request's reply
 * counts. A failure keeps the previous reply, or sets `fallback` if there is none; the request is then retried, without
 * reporting further failures, when the service may be back. The reported error stays until then. A request may call
 * `fail` itself when its reply is overdue; the reply still counts.
 */
export function followReply<Reply>(
  events: readonly HostEvent[],
  request: (fail: (error: unknown) => void) => Promise<Reply>,
  setReply: (update: (previous: Reply | undefined) => Reply) => void,
  fallback: Reply,
  setError?: SetError,
): () => void {
  let latest = 0;
  let hasFailed = false;
  let reported: string | undefined;
  const clearError = () => setError?.(shown => (shown === reported ? null : shown));

  async function load(isRetry: boolean): Promise<void> {
    const id = ++latest;
    hasFailed = false;
    const fail = (error: unknown) => {
      if (id !== latest) return;
      setReply(previous => previous ?? fallback);
      hasFailed = true;
      if (isRetry) return;
      const message = errorMessage(error);
      reported = message;
      setError?.(() => message);
    };
    try {
      const reply = await request(fail);
      if (id !== latest) return;
      setReply(() => reply);
      hasFailed = false;
      clearError();
    } catch (error) {
      fail(error);
    }
  }
  void load(false);
  const subscriptions = events.map(event => onHostEvent(event, () => load(false)));
  subscriptions.push(onReconnect(() => hasFailed && void load(true)));
  return () => {
    latest++;
    clearError();
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

const RECONNECT_EVENTS = ['focus', 'online'];

/** Calls `retry` when a service that couldn't be reached may be back: the user returns, or the network does. */
export function onReconnect(retry: () => void): () => void {
  for (const type of RECONNECT_EVENTS) window.addEventListener(type, retry);
  return () => {
    for (const type of RECONNECT_EVENTS) window.removeEventListener(type, retry);
  };
}
