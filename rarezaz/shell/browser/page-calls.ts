import { type BridgeSettings, type HostMessage, type PageMessage, PIECE_LENGTH } from '#rarezaz/bridge/wire.ts';
import type { RemoteValue } from './protocol.ts';
import type { Session } from './session.ts';

/** More pieces on their way at once gain nothing; fewer leave browser and host waiting for each other. */
const PIECES_AT_ONCE = 8;

/** The host's end of one page's bridge: puts messages together and sends them in order, in pieces that travel fast. */
export class PageCalls {
  readonly #session: Session;
  readonly #settings: BridgeSettings;
  readonly #waiting: { readonly context: number; readonly piece: string }[] = [];
  #underWay = 0;
  #received: { readonly context: number; text: string } | undefined;

  constructor(session: Session, settings: BridgeSettings) {
    this.#session = session;
    this.#settings = settings;
  }

  /** Takes one piece from the page. Returns the message once it is whole. */
  receive(context: number, piece: string): PageMessage | undefined {
    // What a document had not finished sending when it went away is dropped.
    const before = this.#received?.context === context ? this.#received.text : '';
    const text = before + piece.slice(1);
    this.#received = piece.startsWith('+') ? { context, text } : undefined;
    if (this.#received) return undefined;
    const { bytesMark } = this.#settings;
    return JSON.parse(
      text,
      text.includes(bytesMark)
        ? (_key, value: unknown) =>
            typeof value === 'string' && value.startsWith(bytesMark)
              ? Uint8Array.fromBase64(value.slice(bytesMark.length))
              : value
        : undefined,
    ) as PageMessage;
  }

  send(context: number, message: HostMessage): void {
    const text = encode(message, this.#settings.bytesMark);
    for (let start = 0; start < text.length; start += PIECE_LENGTH) {
      const end = start + PIECE_LENGTH;
      this.#waiting.push({ context, piece: (end < text.length ? '+' : '.') + text.slice(start, end) });
    }
    this.#sendNext();
  }

  #sendNext(): void {
    while (this.#underWay < PIECES_AT_ONCE) {
      const next = this.#waiting.shift();
      if (!next) return;
      this.#underWay++;
      const expression = `${this.#settings.receiver}.receive(${JSON.stringify(next.piece)})`;
      void this.#session.tell('Runtime.evaluate', { expression, contextId: next.context, silent: true }).then(() => {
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

function encode(message: HostMessage, bytesMark: string): string {
  if (!holdsBytes(message)) return JSON.stringify(message);
  return JSON.stringify(message, function (this: Record<string, unknown>, key, value: unknown) {
    // A Buffer has already turned itself into a record of numbers here.
    const original = this[key];
    return original instanceof Uint8Array ? bytesMark + original.toBase64() : value;
  });
}

function holdsBytes(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (value instanceof Uint8Array) return true;
  return Array.isArray(value) ? value.some(holdsBytes) : Object.values(value).some(holdsBytes);
}
