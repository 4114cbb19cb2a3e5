export type TurnEvents = AsyncIterable<unknown> | Iterable<unknown>;

/** A turn runs independently of its subscribers. All events are buffered, so each can resume from its own position. */
export class Turn {
  readonly events: unknown[] = [];
  isLive = true;
  /** Set if the event source threw. Subscribers' connections are then dropped. */
  #failure: { readonly reason: unknown } | undefined;
  #changed = Promise.withResolvers<void>();

  constructor(events: TurnEvents) {
    void this.#run(events);
  }

  async #run(events: TurnEvents): Promise<void> {
    try {
      for await (const event of events) {
        this.events.push(event);
        this.#notify();
      }
    } catch (reason) {
      this.#failure = { reason };
    }
    this.isLive = false;
    this.#notify();
  }

  #notify(): void {
    this.#changed.resolve();
    this.#changed = Promise.withResolvers();
  }

  /** Yields the buffered and future events after `fromSeq` as SSE frames. */
  async *follow(fromSeq = -1): AsyncGenerator<Uint8Array> {
    for (let seq = fromSeq + 1; ; seq++) {
      while (seq >= this.events.length) {
        if (this.#failure) throw this.#failure.reason;
        if (!this.isLive) return;
        await this.#changed.promise;
      }
      yield Buffer.from(`id: ${seq}\ndata: ${JSON.stringify(this.events[seq])}\n\n`);
    }
  }
}
