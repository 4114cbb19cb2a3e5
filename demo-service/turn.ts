/** A turn's work, as the events that it yields. */
export type TurnScript<Request = unknown> = (request: Request) => AsyncIterable<unknown> | Iterable<unknown>;

/** Work that goes on in the service while hosts come and go: every event is kept, and each reader follows from its own point. */
export class Turn {
  readonly events: unknown[] = [];
  isLive = true;
  /** What broke the work off. Readers lose their connection over it. */
  #failure: { readonly reason: unknown } | undefined;
  #news = Promise.withResolvers<void>();

  constructor(events: AsyncIterable<unknown> | Iterable<unknown>) {
    void this.#run(events);
  }

  async #run(events: AsyncIterable<unknown> | Iterable<unknown>): Promise<void> {
    try {
      for await (const event of events) {
        this.events.push(event);
        this.#tell();
      }
    } catch (reason) {
      this.#failure = { reason };
    }
    this.isLive = false;
    this.#tell();
  }

  #tell(): void {
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }

  /** The events behind that place, those to come included, as the lines of an event stream. */
  async *follow(fromSeq = -1): AsyncGenerator<Uint8Array> {
    for (let seq = fromSeq + 1; ; seq++) {
      while (seq >= this.events.length) {
        if (this.#failure) throw this.#failure.reason;
        if (!this.isLive) return;
        await this.#news.promise;
      }
      yield Buffer.from(`id: ${seq}\ndata: ${JSON.stringify(this.events[seq])}\n\n`);
    }
  }
}
