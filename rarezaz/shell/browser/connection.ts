import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';

/** A DevTools protocol event. `sessionId` is absent for browser-level events. */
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

interface PendingCommand {
  readonly sessionId: string | undefined;
  readonly method: string;
  readonly resolve: (result: never) => void;
  readonly reject: (error: Error) => void;
}

/** The DevTools protocol over Chromium's debugging pipe: NUL-terminated JSON messages. */
export class BrowserConnection {
  readonly #pending = new Map<number, PendingCommand>();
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
    let chunks: Buffer[] = [];
    output.on('data', (data: Buffer) => {
      let start = 0;
      for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
        chunks.push(data.subarray(start, end));
        const text = (chunks.length === 1 ? (chunks[0] as Buffer) : Buffer.concat(chunks)).toString();
        chunks = [];
        start = end + 1;
        this.#receive(JSON.parse(text));
      }
      if (start < data.length) chunks.push(data.subarray(start));
    });
  }

  /** Rejects when the command fails, or when the browser exits before answering. */
  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (!this.#isOpen) return Promise.reject(new Error(`The browser is gone: ${method}`));
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#pending.set(id, { method, sessionId, resolve, reject });
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Rejects the pending commands of a crashed or closed page, which the browser never answers. */
  rejectPending(sessionId: string): void {
    for (const [id, command] of this.#pending) {
      if (command.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      command.reject(new Error(`The page is gone: ${command.method}`));
    }
  }

  #receive(message: BrowserEvent | Reply): void {
    if ('method' in message) {
      this.#onEvent(message);
      return;
    }
    const command = this.#pending.get(message.id);
    if (!command) return;
    this.#pending.delete(message.id);
    const { error } = message;
    if (error) command.reject(new Error(`${command.method}: ${error.message}${error.data ? ` (${error.data})` : ''}`));
    else command.resolve(message.result as never);
  }

  #close(): void {
    this.#isOpen = false;
    for (const { method, reject } of this.#pending.values()) reject(new Error(`The browser is gone: ${method}`));
    this.#pending.clear();
  }
}
