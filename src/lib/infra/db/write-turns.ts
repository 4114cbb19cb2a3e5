import { setImmediate as nextTurn } from 'node:timers/promises';
import { TaskQueue } from '#base/keyed-queue.ts';

/** How long a connection waits for another program that is writing, such as a backup. This blocks the host's thread. */
export const BUSY_TIMEOUT_MS = 3000;

/**
 * Queues the writes of a synchronous connection behind those of connections in other threads. SQLite's own lock would
 * block the thread instead. A write that has nothing to wait for runs synchronously.
 */
export class WriteTurns {
  readonly #queue = new TaskQueue();
  #isWriting = false;
  #interruption: AbortController | undefined;

  /** With `isPatient`, the write waits even for one that others interrupt. */
  run<T>(write: () => T, isPatient = false): T | Promise<T> {
    // While `#isWriting`, this is a statement of the running transaction.
    if (this.#queue.isIdle || this.#isWriting) return this.#start(write);
    if (!isPatient) this.#interruption?.abort();
    return this.#queue.run(async () => {
      // Many writes may have waited. Don't run them all in one turn of the event loop.
      await nextTurn();
      return this.#start(write);
    });
  }

  /** Runs a write of another connection. */
  runElsewhere<T>(write: () => Promise<T>): Promise<T> {
    this.#interruption?.abort();
    return this.#queue.run(write);
  }

  /** Runs a write of another connection that is interrupted when any other write arrives. Run only one at a time. */
  async runUntilWanted<T>(write: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const interruption = new AbortController();
    this.#interruption = interruption;
    try {
      return await this.#queue.run(() => write(interruption.signal));
    } finally {
      this.#interruption = undefined;
    }
  }

  #start<T>(write: () => T): T {
    const wasWriting = this.#isWriting;
    this.#isWriting = true;
    try {
      return write();
    } finally {
      this.#isWriting = wasWriting;
    }
  }
}
