import { setImmediate as nextTurn } from 'node:timers/promises';
import { KeyedQueue } from '#base/keyed-queue.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import { RouteError } from '../errors.ts';

/** Only a document that calls operations in a loop reaches this. */
const MAX_PENDING = 100;
const MAX_READS = 4;

/**
 * Runs the operations that pages call. A document can call them without end, for example with a parallel Tick, and must
 * not exhaust the host's memory or hold up other pages.
 */
export class PageOperations {
  /** By document id: a page that has loaded again needn't wait for its earlier calls. */
  readonly #pending = new Map<string, number>();
  /** Limited further, because their results may be large. A save must not wait for them: the page may be closing. */
  readonly #reads = new KeyedQueue(MAX_READS);

  async run<Result>(page: ShellPage, name: string, operation: () => Promise<Result>): Promise<Result> {
    const { documentId } = page;
    const pending = this.#pending.get(documentId) ?? 0;
    if (pending >= MAX_PENDING) {
      const message = 'Too many operations of this page are still running. Run them less often, or ask for fewer rows.';
      throw new RouteError(message, 429, 'too_many_calls');
    }
    this.#pending.set(documentId, pending + 1);
    try {
      if (!/^platform\.db\.(query|aggregate)$/.test(name)) return await operation();
      return await this.#reads.run(documentId, async () => {
        // Let other pages' calls run in between.
        await nextTurn();
        await page.hasCaughtUp();
        return operation();
      });
    } finally {
      const left = (this.#pending.get(documentId) ?? 1) - 1;
      if (left > 0) this.#pending.set(documentId, left);
      else this.#pending.delete(documentId);
    }
  }
}
