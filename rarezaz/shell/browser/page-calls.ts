import type { BridgeSettings } from '#rarezaz/bridge/page-bridge.ts';
import { type HostMessage, openWire, type PageMessage } from '#rarezaz/bridge/wire.ts';
import type { ExecutionContext, RemoteValue } from './protocol.ts';
import type { Session } from './session.ts';

/** Enough to keep the page busy. Each may be large. */
const MAX_QUEUED_MESSAGES = 4;

/** The host's end of one page's bridge. Messages are delivered in order. */
export class PageCalls {
  readonly #session: Session;
  readonly #settings: BridgeSettings;
  readonly #sendQueue: { readonly context: ExecutionContext; readonly chunks: Iterator<string, undefined> }[] = [];
  #inFlight = 0;
  #caughtUp: PromiseWithResolvers<void> | undefined;
  #receiving: { readonly context: ExecutionContext; readonly wire: ReturnType<typeof openWire> } | undefined;

  constructor(session: Session, settings: BridgeSettings) {
    this.#session = session;
    this.#settings = settings;
  }

  /** Adds a chunk from the page. Returns the message after its last chunk. */
  receive(context: ExecutionContext, chunk: string): PageMessage | undefined {
    // Drop a partial message of a previous document.
    if (this.#receiving?.context !== context) this.#receiving = { context, wire: openWire(this.#settings.bytesPrefix) };
    const message = this.#receiving.wire.decode(chunk) as PageMessage | undefined;
    if (!message) {
      const expression = `${this.#settings.receiver}.acknowledge()`;
      void this.#session.trySend('Runtime.evaluate', { expression, contextId: context.id, silent: true });
    }
    return message;
  }

  send(context: ExecutionContext, message: HostMessage): void {
    this.#sendQueue.push({ context, chunks: openWire(this.#settings.bytesPrefix).encode(message) });
    this.#sendNext();
  }

  /** Snapshots the event now, but queues it behind the reply of a handler that has just returned. */
  sendEvent(context: ExecutionContext, message: HostMessage): void {
    const chunks = openWire(this.#settings.bytesPrefix).encode(message);
    // The reply is still passing through promises. A `nextTick` scheduled from a microtask runs after all of them.
    queueMicrotask(() =>
      process.nextTick(() => {
        this.#sendQueue.push({ context, chunks });
        this.#sendNext();
      }),
    );
  }

  /** Resolves when few messages are left in the queue. */
  async hasCaughtUp(): Promise<void> {
    if (this.#sendQueue.length <= MAX_QUEUED_MESSAGES) return;
    this.#caughtUp ??= Promise.withResolvers();
    await this.#caughtUp.promise;
  }

  #sendNext(): void {
    while (this.#inFlight < this.#settings.maxChunksInFlight) {
      const [first] = this.#sendQueue;
      if (!first) return;
      const { value: chunk, done } = first.chunks.next();
      // Compare by identity: context ids restart after a crash.
      if (done || this.#session.contexts.get(first.context.id) !== first.context) {
        this.#sendQueue.shift();
        if (this.#sendQueue.length <= MAX_QUEUED_MESSAGES) {
          this.#caughtUp?.resolve();
          this.#caughtUp = undefined;
        }
        continue;
      }
      this.#inFlight++;
      const expression = `${this.#settings.receiver}.receive(${JSON.stringify(chunk)})`;
      void this.#session
        .trySend('Runtime.evaluate', { expression, contextId: first.context.id, silent: true })
        .then(() => {
          this.#inFlight--;
          this.#sendNext();
        });
    }
  }

  /** The local paths of the page's pending files with that id; "" for a file without one. */
  filePaths(context: ExecutionContext, id: number, count: number): Promise<string[]> {
    return Promise.all(
      Array.from({ length: count }, async (_, index) => {
        try {
          const expression = `${this.#settings.receiver}.file(${id}, ${index})`;
          const { result } = await this.#session.send<RemoteValue>('Runtime.evaluate', {
            expression,
            contextId: context.id,
          });
          const { path } = await this.#session.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId });
          return path;
        } catch {
          // The file has no local path, or the page has closed.
          return '';
        }
      }),
    );
  }
}
