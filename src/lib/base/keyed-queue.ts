/** Runs tasks in FIFO order, at most `concurrency` at a time. */
export class TaskQueue {
  readonly #concurrency: number;
  readonly #waiting: (() => void)[] = [];
  #running = 0;

  constructor(concurrency = 1) {
    this.#concurrency = concurrency;
  }

  get isIdle(): boolean {
    return this.#running === 0;
  }

  async run<T>(task: () => Promise<T>): Promise<T> {
    if (this.#running < this.#concurrency) this.#running++;
    else await new Promise<void>(start => this.#waiting.push(start));
    try {
      return await task();
    } finally {
      // Hand the slot straight to the next task, so that a newcomer can't overtake it.
      const startNext = this.#waiting.shift();
      if (startNext) startNext();
      else this.#running--;
    }
  }
}

/** One `TaskQueue` per key. A key takes memory only while it has tasks. */
export class KeyedQueue<Key = string> {
  readonly #concurrency: number;
  readonly #queues = new Map<Key, TaskQueue>();

  constructor(concurrency = 1) {
    this.#concurrency = concurrency;
  }

  async run<T>(key: Key, task: () => Promise<T>): Promise<T> {
    const queue = this.#queues.getOrInsertComputed(key, () => new TaskQueue(this.#concurrency));
    try {
      return await queue.run(task);
    } finally {
      if (queue.isIdle && this.#queues.get(key) === queue) this.#queues.delete(key);
    }
  }
}
