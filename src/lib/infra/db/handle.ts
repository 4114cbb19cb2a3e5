import type { SQL } from 'drizzle-orm';
import type { BaseSQLiteDatabase } from 'drizzle-orm/sqlite-core';
import type * as schema from './schema.ts';

export interface Runnable {
  run(): unknown;
}

/** A query-builder statement that has not been executed yet. */
export type Statement = Runnable | { all(): unknown };

/** Runs the statements in order in one transaction. Resolves to each statement's run result or rows. */
export type Batch = (statements: readonly Statement[]) => Promise<unknown[]>;

type Builder = BaseSQLiteDatabase<'sync' | 'async', unknown, typeof schema>;

/** Always await the results: the local database answers most calls at once, a cloud database none. */
export interface Db
  extends Pick<
    Builder,
    'select' | 'selectDistinct' | 'insert' | 'update' | 'delete' | 'run' | 'get' | 'all' | 'query'
  > {
  readonly batch?: Batch;
  /** Reads rows one by one, because the whole result may not fit in memory. Absent where results are short. */
  readonly iterate?: (query: SQL) => Iterable<unknown>;
  /** Runs a write without fsync. Only present on databases that fsync every write. */
  readonly runUnflushed?: (statement: Runnable) => void;
}
