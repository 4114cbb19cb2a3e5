import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import type { D1Binding, D1Statement } from '#infra/db/d1-binding.ts';
import { LOCAL_PLATFORM_DDL } from '#infra/db/local-schema.generated.ts';

/** Those that D1 documents. `length` is that of a string, a blob and a row. */
const LIMITS = {
  length: 2_000_000,
  sqlLength: 100_000,
  column: 100,
  functionArg: 32,
  variableNumber: 100,
  likePatternLength: 50,
};

interface D1Database extends D1Binding {
  collectionTables(): unknown[];
}

/**
 * A D1 binding backed by a real SQLite database with the platform's tables. The first calls throw the messages in
 * `failures`: before they run, or afterwards where the message begins with "answer".
 */
export function openD1Database(failures: string[] = []): D1Database {
  const sqlite = new DatabaseSync(':memory:', { limits: LIMITS });
  for (const statement of LOCAL_PLATFORM_DDL) sqlite.exec(statement);
  const runs = new WeakMap<D1Statement, () => unknown>();
  const call = async <T>(run: () => T): Promise<T> => {
    const failure = failures.shift();
    const result = !failure || failure.startsWith('answer') ? run() : undefined;
    if (failure) throw new Error(failure);
    return result as T;
  };
  const statement = (query: string, values: SQLInputValue[]): D1Statement => {
    const all = () => {
      const results = sqlite.prepare(query).all(...values);
      return { results, meta: { ...sqlite.prepare('SELECT changes() AS changes').get() } };
    };
    const bound: D1Statement = {
      bind: (...next) => statement(query, next as SQLInputValue[]),
      run: () => call(all),
      all: () => call(all),
      raw: () => call(() => sqlite.prepare(query, { returnArrays: true }).all(...values)),
      first: () => call(() => all().results[0]),
    };
    runs.set(bound, all);
    return bound;
  };
  const batch = (statements: readonly D1Statement[]) => {
    sqlite.exec('BEGIN');
    try {
      const results = statements.map(one => {
        const run = runs.get(one);
        if (!run) throw new TypeError('foreign statement');
        return run();
      });
      sqlite.exec('COMMIT');
      return results;
    } catch (error) {
      sqlite.exec('ROLLBACK');
      throw error;
    }
  };
  return {
    collectionTables: () =>
      sqlite
        .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name GLOB 'c_*'")
        .all()
        .map(({ name }) => name),
    prepare: query => statement(query, []),
    exec: query => call(() => sqlite.exec(query)),
    batch: statements => call(() => batch(statements)),
  };
}
