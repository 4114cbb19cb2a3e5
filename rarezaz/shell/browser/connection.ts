import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';

/** What the browser reports: what happened, and on which page's session. */
export interface BrowserEvent {
  readonly method: string;
  readonly params: object;
  readonly sessionId?: string;
}

interface Reply {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: { readonly message: string; readonly data?: string };
}

interface Waiting {
  readonly sessionId: string | undefined;
  readonly method: string;
  readonly resolve: (result: never) => void;
  readonly reject: (error: Error) => void;
}

/** Commands and events over the browser's debugging pipe: JSON texts that end with a zero byte. */
export class BrowserConnection {
  readonly #waiting = new Map<number, Waiting>();
  readonly #input: Writable;
  readonly #onEvent: (event: BrowserEvent) => void;
  #lastId = 0;
  #isOpen = true;

  /** The browser reads commands from its file descriptor 3 and writes to 4. */
  constructor(browser: ChildProcess, onEvent: (event: BrowserEvent) => void) {
    this.#onEvent = onEvent;
    this.#input = browser.stdio[3] as Writable;
    this.#input.on('error', () => this.#close());
    const output = browser.stdio[4] as Readable;
    output.on('error', () => this.#close());
    output.on('close', () => this.#close());
    let pieces: Buffer[] = [];
    output.on('data', (data: Buffer) => {
      let start = 0;
      for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
        pieces.push(data.subarray(start, end));
        const text = (pieces.length === 1 ? (pieces[0] as Buffer) : Buffer.concat(pieces)).toString();
        pieces = [];
        start = end + 1;
        this.#receive(JSON.parse(text));
      }
      if (start < data.length) pieces.push(data.subarray(start));
    });
  }

  /** Rejects when the browser refuses the command, or is gone before it answers. */
  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (!this.#isOpen) return Promise.reject(new Error(`The browser is gone: ${method}`));
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#waiting.set(id, { method, sessionId, resolve, reject });
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Rejects what a page that crashed or closed was asked: the browser never answers it. */
  abandon(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new Error(`The page is gone: ${waiting.method}`));
    }
  }

  #receive(message: BrowserEvent | Reply): void {
    if ('method' in message) {
      this.#onEvent(message);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    if (!waiting) return;
    this.#waiting.delete(message.id);
    const { error } = message;
    if (error) waiting.reject(new Error(`${waiting.method}: ${error.message}${error.data ? ` (${error.data})` : ''}`));
    else waiting.resolve(message.result as never);
  }

  #close(): void {
    this.#isOpen = false;
    for (const { method, reject } of this.#waiting.values()) reject(new Error(`The browser is gone: ${method}`));
    this.#waiting.clear();
  }
}
