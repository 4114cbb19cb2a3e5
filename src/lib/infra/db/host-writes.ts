import { setTimeout as delay } from 'node:timers/promises';
import { TaskQueue } from '#base/keyed-queue.ts';
import { isBusy } from './statement-errors.ts';

const RETRY_MS = 2;
/** Longer than any change of an app's data takes. Another program may never end its own. */
const MAX_WAIT_MS = 60_000;

/**
 * The writes of the host's connection, in order. Those of other processes can take seconds, and waiting for them inside
 * SQLite would block the thread. A write that has nothing to wait for runs synchronously.
 */
export class HostWrites {
  readonly #queue = new TaskQueue();
  #isWriting = false;

  run<T>(write: () => T): T | Promise<T> {
    // This is a statement of the running transaction.
    if (this.#isWriting) return write();
    if (!this.#queue.isIdle) return this.#queue.run(() => this.#retry(write));
    try {
      return this.#start(write);
    } catch (error) {
      if (!isBusy(error)) throw error;
      return this.#queue.run(() => this.#retry(write));
    }
  }

  async #retry<T>(write: () => T): Promise<T> {
    const start = performance.now();
    for (;;) {
      // Also lets other events run between the writes that have waited.
      await delay(RETRY_MS);
      try {
        return this.#start(write);
      } catch (error) {
        if (!isBusy(error) || performance.now() - start > MAX_WAIT_MS) throw error;
      }
    }
  }

  #start<T>(write: () => T): T {
    this.#isWriting = true;
    try {
      return write();
    } finally {
      this.#isWriting = false;
    }
  }
}
