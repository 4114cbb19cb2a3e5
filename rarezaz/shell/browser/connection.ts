import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { contentLength, decode, ENVELOPE_BYTES, encode } from './cbor.ts';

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

/** The DevTools protocol over Chromium's debugging pipe. */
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
    let length: number | undefined;
    output.on('readable', () => {
      for (;;) {
        const wanted = length ?? ENVELOPE_BYTES;
        const bytes: Buffer | null = output.read(wanted);
        // At the end of the stream, `read` returns what is left.
        if (!bytes || bytes.length < wanted) return;
        if (length === undefined) {
          length = contentLength(bytes);
        } else {
          length = undefined;
          this.#receive(decode(bytes) as BrowserEvent | Reply);
        }
      }
    });
  }

  /** Rejects when the command fails, or when the browser exits before answering. */
  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (!this.#isOpen) return Promise.reject(new Error(`The browser is gone: ${method}`));
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#pending.set(id, { method, sessionId, resolve, reject });
      this.#input.write(encode({ id, method, params, sessionId }));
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
