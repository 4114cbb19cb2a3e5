import type { BridgeSettings } from '#rarezaz/bridge/page-bridge.ts';
import { type HostMessage, openWire, type PageMessage } from '#rarezaz/bridge/wire.ts';
import type { RemoteValue } from './protocol.ts';
import type { Session } from './session.ts';

/** More pieces on their way at once gain nothing; fewer leave browser and host waiting for each other. */
const PIECES_AT_ONCE = 8;

/** The host's end of one page's bridge. Messages arrive in the order in which they are sent. */
export class PageCalls {
  readonly #session: Session;
  readonly #settings: BridgeSettings;
  readonly #waiting: { readonly context: number; readonly pieces: Iterator<string, undefined> }[] = [];
  #underWay = 0;
  #receiving: { readonly context: number; readonly wire: ReturnType<typeof openWire> } | undefined;

  constructor(session: Session, settings: BridgeSettings) {
    this.#session = session;
    this.#settings = settings;
  }

  /** Takes one piece from the page. Returns the message with its last piece. */
  receive(context: number, piece: string): PageMessage | undefined {
    // What a document had not finished sending when it went away is dropped.
    if (this.#receiving?.context !== context) this.#receiving = { context, wire: openWire(this.#settings.bytesMark) };
    return this.#receiving.wire.join(piece) as PageMessage | undefined;
  }

  send(context: number, message: HostMessage): void {
    this.#waiting.push({ context, pieces: openWire(this.#settings.bytesMark).cut(message) });
    this.#sendNext();
  }

  /** Sends the event as it is now, behind the reply of a call whose handler has just returned. */
  sendEvent(context: number, message: HostMessage): void {
    const pieces = openWire(this.#settings.bytesMark).cut(message);
    // The reply is still on its way through promises, which come before the next tick.
    process.nextTick(() => {
      this.#waiting.push({ context, pieces });
      this.#sendNext();
    });
  }

  #sendNext(): void {
    while (this.#underWay < PIECES_AT_ONCE) {
      const [first] = this.#waiting;
      if (!first) return;
      const { value: piece, done } = first.pieces.next();
      if (done) {
        this.#waiting.shift();
        continue;
      }
      this.#underWay++;
      const expression = `${this.#settings.receiver}.receive(${JSON.stringify(piece)})`;
      void this.#session.tell('Runtime.evaluate', { expression, contextId: first.context, silent: true }).then(() => {
        this.#underWay--;
        this.#sendNext();
      });
    }
  }

  /** The local paths of the files that the page holds under that number; "" for one that has none. */
  filePaths(context: number, number: number, count: number): Promise<string[]> {
    return Promise.all(
      Array.from({ length: count }, async (_, index) => {
        try {
          const expression = `${this.#settings.receiver}.file(${number}, ${index})`;
          const { result } = await this.#session.send<RemoteValue>('Runtime.evaluate', {
            expression,
            contextId: context,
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
