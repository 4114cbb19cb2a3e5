import { errorMessage } from '#base/error-message.ts';
import type { HostEvent } from '#rarezaz/shared/api.ts';
import { onHostEvent } from '#rarezaz/shared/invoke-host.ts';

const NONE: readonly never[] = [];
const RETRY_EVENTS = ['focus', 'online'];

/**
 * Loads a list now and after each of the events, until the returned function is called. Only the newest request's reply
 * counts. A failure keeps the previous list, but ends the loading state; the request is then retried, without
 * reporting further failures, when the window gains the focus or the network comes back. A request may call `fail`
 * itself when its reply is overdue; the reply still counts.
 */
export function followList<Item>(
  events: readonly HostEvent[],
  request: (fail: (error: unknown) => void) => Promise<readonly Item[]>,
  setList: (update: (previous: readonly Item[] | undefined) => readonly Item[]) => void,
  onError?: (message: string) => void,
): () => void {
  let latest = 0;
  let hasFailed = false;
  async function load(report?: typeof onError): Promise<void> {
    const id = ++latest;
    hasFailed = false;
    const fail = (error: unknown) => {
      if (id !== latest) return;
      setList(previous => previous ?? NONE);
      hasFailed = true;
      report?.(errorMessage(error));
    };
    try {
      const list = await request(fail);
      if (id !== latest) return;
      setList(() => list);
      hasFailed = false;
    } catch (error) {
      fail(error);
    }
  }
  void load(onError);
  const subscriptions = events.map(event => onHostEvent(event, () => load(onError)));
  const retry = () => hasFailed && void load();
  for (const type of RETRY_EVENTS) window.addEventListener(type, retry);
  return () => {
    latest++;
    for (const type of RETRY_EVENTS) window.removeEventListener(type, retry);
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}
