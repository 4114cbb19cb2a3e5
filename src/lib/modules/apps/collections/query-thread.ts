// Queries of large collections run in a thread of their own, one for each app. On the host's thread they would hold up
// every other app.
import { once } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { type SQL, sql } from 'drizzle-orm';
import { SQLiteSyncDialect } from 'drizzle-orm/sqlite-core';
import { TaskQueue } from '#base/keyed-queue.ts';
import { SerializedList } from '#base/serialized-list.ts';
import type { DbSharing } from '#infra/db/handle.ts';
import { ExpectedError } from '#infra/errors.ts';
import type { ThreadReply, ThreadRequest, ThreadResults } from './query-thread-program.ts';

/** An idle thread takes about 10 MB. */
const IDLE_MS = 10_000;

const dialect = new SQLiteSyncDialect();

/** A connection in a thread of its own, which ends when it has been idle for a while. */
export class QueryThread {
  readonly #database: DbSharing;
  readonly #writes = new TaskQueue();
  readonly #queries = new TaskQueue();
  #worker: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(database: DbSharing) {
    this.#database = database;
  }

  async all<Row>(query: SQL): Promise<Row[]> {
    return (await this.#ask('rows', query)) as Row[];
  }

  /** Reads stored rows as records with these fields, or with all if there are none. */
  async records(query: SQL, select: readonly string[] = []): Promise<SerializedList> {
    return new SerializedList((await this.#ask('records', query, select)) as ThreadResults['records']);
  }

  /** Returns the number of changed rows. */
  run(write: SQL): Promise<number> {
    return this.#writes.run(() => this.#write(write));
  }

  /** Runs a statement that goes through a whole table, while nobody else wants to write. */
  runLong(statement: string): Promise<void> {
    return this.#database.runLongWrite(statement);
  }

  /**
   * Runs `change`, an UPDATE or DELETE of the rows in `temp.found`, which `find` selects. Returns how many changed.
   * Searching a large collection takes seconds, but only the change itself keeps others from writing.
   */
  change(find: SQL, change: SQL): Promise<number> {
    return this.#writes.run(async () => {
      await this.#ask('changes', sql`DROP TABLE IF EXISTS temp.found`);
      await this.#ask('changes', sql`CREATE TEMP TABLE found AS ${find}`);
      return this.#write(change);
    });
  }

  /** Called when the app is removed. Queries that haven't started yet fail. */
  close(): void {
    this.#isClosed = true;
  }

  #write(write: SQL): Promise<number> {
    // Others can write until the thread is free and has started, which takes longer than most writes.
    return this.#queries.run(async () => {
      if (!this.#worker) await this.#send('rows', sql`SELECT 1`);
      return this.#database.runWrite(async () => (await this.#send('changes', write)) as number);
    });
  }

  #ask(result: keyof ThreadResults, query: SQL, select?: readonly string[]): Promise<unknown> {
    return this.#queries.run(() => this.#send(result, query, select));
  }

  async #send(result: keyof ThreadResults, query: SQL, select: readonly string[] = []): Promise<unknown> {
    if (this.#isClosed) throw new ExpectedError('This app has been removed.', 'app_removed');
    clearTimeout(this.#idleTimer);
    this.#worker ??= this.#start();
    const worker = this.#worker;
    worker.ref();
    worker.postMessage({ result, select, ...dialect.sqlToQuery(query) } satisfies ThreadRequest);
    try {
      // Rejects if the thread fails.
      const [{ value, error }] = (await once(worker, 'message')) as [ThreadReply];
      if (error?.expectedCode) throw new ExpectedError(error.message, error.expectedCode);
      if (error) throw Object.assign(new Error(error.message), { errcode: error.errcode });
      return value;
    } finally {
      worker.unref();
      this.#endWhenIdle();
      // Let other apps' calls run before the next result is delivered.
      await nextTurn();
    }
  }

  #start(): Worker {
    const program = new URL('./query-thread-program.ts', import.meta.url);
    // The thread may run out of memory.
    return new Worker(program, { workerData: this.#database.file }).on('error', () => this.#end());
  }

  #endWhenIdle(): void {
    // A change whose rows have been found may still wait for its turn to write.
    const onTimeout = () => (this.#writes.isIdle ? this.#end() : this.#endWhenIdle());
    this.#idleTimer = setTimeout(onTimeout, IDLE_MS).unref();
  }

  #end(): void {
    void this.#worker?.terminate();
    this.#worker = undefined;
  }
}
