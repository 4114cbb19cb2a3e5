import type { NodeOf } from '#platform/dsl/components/catalog.ts';

export type Concurrency = NonNullable<NodeOf<'Tick'>['concurrency']>;

/** Decides what happens to a tick that fires while the previous one's actions are still running. */
export class TickRunner {
  #busy = false;
  #queued = 0;

  fire(concurrency: Concurrency, run: () => Promise<void>): void {
    if (this.#busy && concurrency !== 'parallel') {
      if (concurrency === 'serial-queue') this.#queued++;
      return;
    }
    this.#busy = true;
    const finish = () => {
      this.#busy = false;
      if (this.#queued === 0) return;
      this.#queued--;
      this.fire(concurrency, run);
    };
    // The dispatcher has already reported a failure.
    run().then(finish, finish);
  }

  dropQueued(): void {
    this.#queued = 0;
  }
}
