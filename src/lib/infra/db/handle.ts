import type { BaseSQLiteDatabase } from 'drizzle-orm/sqlite-core';
import type * as schema from './schema.ts';

export interface Runnable {
  run(): unknown;
}

/** A query-builder statement that has not been executed yet. */
export type Statement = Runnable | { all(): unknown };

/** Runs the statements in order in one transaction. Resolves to each statement's run result or rows. */
export type Batch = (statements: readonly Statement[]) => Promise<unknown[]>;

export interface DbSharing {
  readonly file: string;
  /** Runs a write of another connection. The handle's own writes wait for it without blocking their thread. */
  runWrite<T>(write: () => Promise<T>): Promise<T>;
  /** Runs a statement that goes through a whole table, while nobody else wants to write. */
  runLongWrite(statement: string): Promise<void>;
}

type Builder = BaseSQLiteDatabase<'sync' | 'async', unknown, typeof schema>;

/** Always await the results: the local database is synchronous, a cloud database is not. */
export interface Db
  extends Pick<
    Builder,
    'select' | 'selectDistinct' | 'insert' | 'update' | 'delete' | 'run' | 'get' | 'all' | 'query'
  > {
  readonly batch?: Batch;
  /** For connections in other threads. Absent if the database has no file. */
  readonly sharing?: DbSharing | undefined;
  /** Runs a write without fsync. Only present on databases that fsync every write. */
  readonly runUnflushed?: (statement: Runnable) => void;
}
