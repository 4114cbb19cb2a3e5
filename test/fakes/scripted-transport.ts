/*
 * Feeds runtime code with transport methods and streams that a test controls. A test overrides the
 * few methods it needs, and can return a `FedStream` from them to decide when values, the end or
 * an error arrive, or `streamOf` when all values are known beforehand.
 */
import { createBrowserTransport } from '#platform/runtime/transport/browser-transport.ts';
import type { AgentStreamEvent, AgentStreamItem, RuntimeTransport } from '#platform/runtime/transport/transport.ts';

/** A transport with only the given methods; any other call rejects. */
export function scriptedTransport(calls: Partial<RuntimeTransport>): RuntimeTransport {
  // Takes the place of the request function, so a method that the test didn't replace fails with
  // the request's name.
  const unexpected = (...[request]: unknown[]) => Promise.reject(new Error(`unexpected request: ${request}`));
  return { ...createBrowserTransport(unexpected), ...calls };
}

/** An async iterable that a test pushes values into. */
export class FedStream<T> implements AsyncIterable<T> {
  /**
   * Values are wrapped, so that a pushed `undefined` or 0 still counts as an item. The end is
   * queued in the same way, behind the values before it.
   */
  readonly #items: IteratorResult<T>[] = [];
  #failure: { error: unknown } | undefined;
  #wake = () => {};

  push(...values: T[]): this {
    this.#items.push(...values.map(value => ({ value, done: false as const })));
    this.#wake();
    return this;
  }

  end(): void {
    this.#items.push({ value: undefined, done: true });
    this.#wake();
  }

  fail(error: unknown): void {
    // Kept outside the queue, so it is thrown only once the values already pushed have been read.
    this.#failure = { error };
    this.#wake();
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<T> {
    for (;;) {
      const item = this.#items.shift();
      if (item?.done) return;
      // Nothing can be pushed between the empty `shift` and this line, so no wake-up is lost.
      // There is room for one waiting reader only: a second would replace the first one's
      // callback.
      if (item) yield item.value;
      else if (this.#failure) throw this.#failure.error;
      else await new Promise<void>(wake => (this.#wake = wake));
    }
  }
}

/** Adds consecutive sequence numbers, starting at `first`. */
export const numbered = (events: AgentStreamEvent[], first = 1): AgentStreamItem[] =>
  events.map((ev, index) => ({ ev, seq: first + index }));

export async function* streamOf<T>(...items: T[]): AsyncGenerator<T> {
  yield* items;
}
