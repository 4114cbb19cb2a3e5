// The database of the desktop host: one SQLite file. The host writes through one connection; large collections have more.
import { existsSync, writeFileSync } from 'node:fs';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import type { Query } from 'drizzle-orm';
import { BetterSQLiteSession } from 'drizzle-orm/better-sqlite3/session';
import {
  createTableRelationsHelpers,
  extractTablesRelationalConfig,
  type TablesRelationalConfig,
} from 'drizzle-orm/relations';
import { BaseSQLiteDatabase } from 'drizzle-orm/sqlite-core';
import type { Batch, Db, DbSharing, Runnable, Statement } from './handle.ts';
import { InsertDialect } from './insert-dialect.ts';
import { LongWrites } from './long-writes.ts';
import * as schema from './schema.ts';
import { BUSY_TIMEOUT_MS, WriteTurns } from './write-turns.ts';

export interface LocalDb extends Db {
  readonly batch: Batch;
  readonly close: () => void;
  readonly sqlite: DatabaseSync;
}

/** Opens the database at `path`, or one in memory for ":memory:". */
export function createLocalSqliteDb(path: string): LocalDb {
  // SQLite would create the file world-readable. Its WAL and SHM files inherit this mode.
  if (path !== ':memory:' && !existsSync(path)) writeFileSync(path, '', { mode: 0o600 });
  const sqlite = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    if (path !== ':memory:') sqlite.exec('PRAGMA journal_mode = WAL');
    // With FULL, a committed row survives a power cut, not only a crash.
    sqlite.exec('PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  } catch (error) {
    sqlite.close();
    throw error;
  }
  const { tables, tableNamesMap } = extractTablesRelationalConfig(schema, createTableRelationsHelpers);
  const config = { fullSchema: schema, schema: tables, tableNamesMap };
  const dialect = new InsertDialect();
  const turns = new WriteTurns();
  const session = new BetterSQLiteSession(clientOf(sqlite), dialect, config);
  takeTurns(session, turns);
  const builder = new BaseSQLiteDatabase('sync', dialect, session, config);
  const batch: Batch = async statements => turns.run(() => inTransaction(sqlite, () => statements.map(runStatement)));
  const runUnflushed = (statement: Runnable) => {
    const written = turns.run(() => {
      sqlite.exec('PRAGMA synchronous = NORMAL');
      try {
        statement.run();
      } finally {
        sqlite.exec('PRAGMA synchronous = FULL');
      }
    }, true);
    // Not awaited: it may have to wait for another connection's write. Closing the database drops it.
    written?.catch(error => sqlite.isOpen && console.error('[db] an unflushed write failed:', error));
  };
  const longWrites = new LongWrites(path, turns);
  const sharing: DbSharing = {
    file: path,
    runWrite: write => turns.runElsewhere(write),
    async runLongWrite(statement) {
      try {
        await longWrites.run(statement);
      } catch (error) {
        // It may still have waited when the database was closed.
        if (sqlite.isOpen) throw error;
      }
    },
  };
  return Object.defineProperties(builder, {
    batch: { value: batch },
    sharing: { value: path === ':memory:' ? undefined : sharing },
    runUnflushed: { value: runUnflushed },
    close: { value: () => sqlite.close() },
    sqlite: { value: sqlite },
  }) as unknown as LocalDb;
}

type Session = BetterSQLiteSession<Record<string, unknown>, TablesRelationalConfig>;

/** Lets the session's writes take turns. Reads needn't wait for anything. */
function takeTurns(session: Session, turns: WriteTurns): void {
  const prepare = session.prepareQuery.bind(session) as (query: Query, ...options: unknown[]) => PreparedWrite;
  const prepareWrite = (query: Query, ...options: unknown[]): PreparedWrite => {
    const prepared = prepare(query, ...options);
    if (/^\s*select/i.test(query.sql)) return prepared;
    for (const method of ['run', 'all', 'get', 'values'] as const) {
      const write = prepared[method].bind(prepared);
      prepared[method] = values => turns.run(() => write(values));
    }
    return prepared;
  };
  session.prepareQuery = prepareWrite as unknown as Session['prepareQuery'];
}

type PreparedWrite = Record<'run' | 'all' | 'get' | 'values', (placeholders?: Record<string, unknown>) => unknown>;

/** Runs `work` in one transaction; an error rolls it back and is rethrown. */
export function inTransaction<T>(sqlite: DatabaseSync, work: () => T): T {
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
