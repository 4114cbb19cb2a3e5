import type { BridgeSettings } from '#rarezaz/bridge/page-bridge.ts';
import { type HostMessage, openWire, type PageMessage } from '#rarezaz/bridge/wire.ts';
import type { ExecutionContext, RemoteValue } from './protocol.ts';
import type { Session } from './session.ts';

/** More pieces on their way at once gain nothing; fewer leave browser and host waiting for each other. */
const PIECES_AT_ONCE = 8;

/** The host's end of one page's bridge. Messages arrive in the order in which they are sent. */
export class PageCalls {
  readonly #session: Session;
  readonly #settings: BridgeSettings;
  readonly #waiting: { readonly context: ExecutionContext; readonly pieces: Iterator<string, undefined> }[] = [];
  #underWay = 0;
  #receiving: { readonly context: ExecutionContext; readonly wire: ReturnType<typeof openWire> } | undefined;

  constructor(session: Session, settings: BridgeSettings) {
    this.#session = session;
    this.#settings = settings;
  }

  /** Takes one piece from the page. Returns the message with its last piece. */
  receive(context: ExecutionContext, piece: string): PageMessage | undefined {
    // What a document had not finished sending when it went away is dropped.
    if (this.#receiving?.context !== context) this.#receiving = { context, wire: openWire(this.#settings.bytesMark) };
    return this.#receiving.wire.join(piece) as PageMessage | undefined;
  }

  send(context: ExecutionContext, message: HostMessage): void {
    this.#waiting.push({ context, pieces: openWire(this.#settings.bytesMark).cut(message) });
    this.#sendNext();
  }

  /** Sends the event as it is now, behind the reply of a call whose handler has just returned. */
  sendEvent(context: ExecutionContext, message: HostMessage): void {
    const pieces = openWire(this.#settings.bytesMark).cut(message);
    // The reply is still on its way through promises: a tick that a promise asks for comes after all of them.
    queueMicrotask(() =>
      process.nextTick(() => {
        this.#waiting.push({ context, pieces });
        this.#sendNext();
      }),
    );
  }

  #sendNext(): void {
    while (this.#underWay < PIECES_AT_ONCE) {
      const [first] = this.#waiting;
      if (!first) return;
      const { value: piece, done } = first.pieces.next();
      // After a crash the numbers of contexts begin anew.
      if (done || this.#session.contexts.get(first.context.id) !== first.context) {
        this.#waiting.shift();
        continue;
      }
      this.#underWay++;
      const expression = `${this.#settings.receiver}.receive(${JSON.stringify(piece)})`;
      void this.#session
        .tell('Runtime.evaluate', { expression, contextId: first.context.id, silent: true })
        .then(() => {
          this.#underWay--;
          this.#sendNext();
        });
    }
  }

  /** The local paths of the files that the page holds under that number; "" for one that has none. */
  filePaths(context: ExecutionContext, number: number, count: number): Promise<string[]> {
    return Promise.all(
      Array.from({ length: count }, async (_, index) => {
        try {
          const expression = `${this.#settings.receiver}.file(${number}, ${index})`;
          const { result } = await this.#session.send<RemoteValue>('Runtime.evaluate', {
            expression,
            contextId: context.id,
          });
          const { path } = await this.#session.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId });
          return path;
        } catch {
          return '';
        }
      }),
    );
  }
}
