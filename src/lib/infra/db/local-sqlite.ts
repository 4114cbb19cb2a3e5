// The database of the desktop host: one SQLite file. Besides the host, the processes of apps with much data open it.
import { existsSync, writeFileSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import type { Query, SQL } from 'drizzle-orm';
import { BetterSQLiteSession } from 'drizzle-orm/better-sqlite3/session';
import {
  createTableRelationsHelpers,
  extractTablesRelationalConfig,
  type TablesRelationalConfig,
} from 'drizzle-orm/relations';
import { BaseSQLiteDatabase } from 'drizzle-orm/sqlite-core';
import type { Batch, Db, Runnable, Statement } from './handle.ts';
import { HostWrites } from './host-writes.ts';
import { InsertDialect } from './insert-dialect.ts';
import * as schema from './schema.ts';
import { isBusy, isDiskFull } from './statement-errors.ts';

export interface LocalDb extends Db {
  readonly batch: Batch;
  readonly close: () => void;
  readonly sqlite: DatabaseSync;
}

/** How long a start waits for another program that is writing, such as a backup. */
const START_TIMEOUT_MS = 3000;

/** Of a data process: other apps' changes may take long. */
export const BUSY_TIMEOUT_MS = 600_000;

/**
 * Opens the database at `path`, or one in memory for ":memory:". With `inDataProcess`, writes block the thread while
 * another process writes, and long results can be read row by row.
 */
export function createLocalSqliteDb(path: string, { inDataProcess = false } = {}): LocalDb {
  // SQLite would create the file world-readable. Its WAL and SHM files inherit this mode.
  if (path !== ':memory:' && !existsSync(path)) writeFileSync(path, '', { mode: 0o600 });
  const sqlite = new DatabaseSync(path, { timeout: START_TIMEOUT_MS });
  // Deleted text is overwritten. FAST leaves it in pages that become free: a large table would take seconds to drop.
  const secureDelete = inDataProcess ? 'FAST' : 'ON';
  try {
    if (path !== ':memory:') sqlite.exec('PRAGMA journal_mode = WAL');
    // With FULL, a committed row survives a power cut, not only a crash.
    sqlite.exec('PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;');
    sqlite.exec(`PRAGMA busy_timeout = ${inDataProcess ? BUSY_TIMEOUT_MS : 0}; PRAGMA secure_delete = ${secureDelete}`);
  } catch (error) {
    sqlite.close();
    throw error;
  }
  const { tables, tableNamesMap } = extractTablesRelationalConfig(schema, createTableRelationsHelpers);
  const config = { fullSchema: schema, schema: tables, tableNamesMap };
  const dialect = new InsertDialect();
  const writes = new HostWrites();
  const withCheckpoint = inDataProcess ? <T>(write: () => T) => write() : ownCheckpoints(sqlite);
  const runWrite: RunWrite = write =>
    writes.run(() => withCheckpoint(() => runOnFullDisk(sqlite, secureDelete, write)));
  const client = clientOf(sqlite);
  const session = new BetterSQLiteSession(client, dialect, config);
  queueWrites(session, runWrite);
  const builder = new BaseSQLiteDatabase('sync', dialect, session, config);
  const batch: Batch = async statements => runWrite(() => inTransaction(sqlite, () => statements.map(runStatement)));
  const iterate = (query: SQL): Iterable<unknown> => {
    const { sql, params } = dialect.sqlToQuery(query);
    return client.prepare(sql).iterate(...(params as SQLInputValue[]));
  };
  const runUnflushed = (statement: Runnable) => {
    const written = writes.run(() =>
      withCheckpoint(() => {
        sqlite.exec('PRAGMA synchronous = NORMAL');
        try {
          statement.run();
        } finally {
          sqlite.exec('PRAGMA synchronous = FULL');
        }
      }),
    );
    // Not awaited: it may have to wait for another process's write. Closing the database drops it.
    written?.catch(error => sqlite.isOpen && console.error('[db] an unflushed write failed:', error));
  };
  return Object.defineProperties(builder, {
    batch: { value: batch },
    iterate: { value: inDataProcess ? iterate : undefined },
    runUnflushed: { value: runUnflushed },
    close: { value: () => sqlite.close() },
    sqlite: { value: sqlite },
  }) as unknown as LocalDb;
}

/** Like SQLite's own. */
const CHECKPOINT_PAGES = 1000;

/**
 * Replaces SQLite's automatic checkpoints, which follow each write as long as the log is long. After a large change of a
 * data process, one would block this thread for up to a second. So only the pages count that are written here.
 */
function ownCheckpoints(sqlite: DatabaseSync): <T>(write: () => T) => T {
  sqlite.exec('PRAGMA wal_autocheckpoint = 0');
  const state = sqlite.prepare('PRAGMA wal_checkpoint(NOOP)');
  const logLength = () => Number(state.get()?.log);
  let written = 0;
  return write => {
    if (sqlite.isTransaction) return write();
    const before = logLength();
    const result = write();
    try {
      const length = logLength();
      // The log starts again at its beginning when all of it has been written back.
      written += length < before ? length : length - before;
      if (written >= CHECKPOINT_PAGES) {
        written = 0;
        sqlite.exec('PRAGMA wal_checkpoint(PASSIVE)');
      }
    } catch {
      // The write has succeeded. On a full disk it stays in the log.
    }
    return result;
  };
}

type RunWrite = HostWrites['run'];

/** Overwriting what is deleted takes space, and a full disk must not keep the user from deleting. */
function runOnFullDisk<T>(sqlite: DatabaseSync, secureDelete: string, write: () => T): T {
  // A statement can't be repeated alone: its failure may have ended the transaction.
  if (sqlite.isTransaction) return write();
  try {
    return write();
  } catch (error) {
    if (!isDiskFull(error)) throw error;
    sqlite.exec('PRAGMA secure_delete = OFF');
    try {
      return write();
    } finally {
      sqlite.exec(`PRAGMA secure_delete = ${secureDelete}`);
    }
  }
}

type Session = BetterSQLiteSession<Record<string, unknown>, TablesRelationalConfig>;

/** Reads are queued only if SQLite reports that the database is busy. */
function queueWrites(session: Session, runWrite: RunWrite): void {
  const prepare = session.prepareQuery.bind(session) as (query: Query, ...options: unknown[]) => PreparedWrite;
  const prepareWrite = (query: Query, ...options: unknown[]): PreparedWrite => {
    const prepared = prepare(query, ...options);
    const { run, all, get, values } = prepared;
    // `all` calls `values` and needs the rows at once, so both are called where they aren't queued. Drizzle still assigns
    // fields to `prepared`.
    const direct: PreparedWrite = Object.assign(Object.create(prepared), { run, all, get, values });
    const isRead = /^\s*select/i.test(query.sql);
    for (const method of ['run', 'all', 'get', 'values'] as const) {
      prepared[method] = placeholders => {
        try {
          if (isRead) return direct[method](placeholders);
        } catch (error) {
          if (!isBusy(error)) throw error;
        }
        return runWrite(() => direct[method](placeholders));
      };
    }
    return prepared;
  };
  session.prepareQuery = prepareWrite as unknown as Session['prepareQuery'];
}

type PreparedWrite = Record<'run' | 'all' | 'get' | 'values', (placeholders?: Record<string, unknown>) => unknown>;

/** Runs `work` in one transaction; an error rolls it back and is rethrown. */
function inTransaction<T>(sqlite: DatabaseSync, work: () => T): T {
  sqlite.exec('BEGIN IMMEDIATE');
  try {
    const result = work();
    sqlite.exec('COMMIT');
    return result;
  } catch (error) {
    // SQLite rolls back by itself after some errors, such as a full disk.
    if (sqlite.isTransaction) sqlite.exec('ROLLBACK');
    throw error;
  }
}

/** Like `inTransaction`, but blocks the thread while another program writes. */
export function inBlockingTransaction(sqlite: DatabaseSync, work: () => void): void {
  sqlite.exec(`PRAGMA busy_timeout = ${START_TIMEOUT_MS}`);
  try {
    inTransaction(sqlite, work);
  } finally {
    sqlite.exec('PRAGMA busy_timeout = 0');
  }
}

function runStatement(statement: Statement): unknown {
  if ('run' in statement && typeof statement.run === 'function') return statement.run();
  if ('all' in statement && typeof statement.all === 'function') return statement.all();
  throw new Error('batch: not a statement of the query builder');
}

const MAX_STATEMENTS = 500;

/** Adapts `node:sqlite` to the driver interface that Drizzle expects, and caches prepared statements. */
function clientOf(sqlite: DatabaseSync) {
  const prepared = new Map<string, StatementSync>();
  const prepare = (query: string) => {
    let rows: StatementSync | undefined;
    return Object.assign(sqlite.prepare(query), {
      raw: () => (rows ??= sqlite.prepare(query, { returnArrays: true })),
    });
  };
  return {
    prepare(query: string): StatementSync {
      if (prepared.size >= MAX_STATEMENTS) prepared.clear();
      return prepared.getOrInsertComputed(query, prepare);
    },
  };
}
