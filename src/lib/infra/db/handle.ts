import type { BaseSQLiteDatabase } from 'drizzle-orm/sqlite-core';
import type * as schema from './schema.ts';

export interface Runnable {
  run(): unknown;
}

/** A statement built through a handle that has not run yet. */
export type Statement = Runnable | { all(): unknown };

/** Runs the statements in order, all or none. The results are the outcome of each, or its rows. */
export type Batch = (statements: readonly Statement[]) => Promise<unknown[]>;

type Builder = BaseSQLiteDatabase<'sync' | 'async', unknown, typeof schema>;

/** Whatever it answers must be awaited: the local database answers at once, a cloud database later. */
export interface Db
  extends Pick<
    Builder,
    'select' | 'selectDistinct' | 'insert' | 'update' | 'delete' | 'run' | 'get' | 'all' | 'query'
  > {
  readonly batch?: Batch;
  /** Where every write waits for the disk: runs one that doesn't. */
  readonly runUnflushed?: (statement: Runnable) => void;
}
