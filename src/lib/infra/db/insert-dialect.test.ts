/*
 * Checks that `InsertDialect` and Drizzle's own dialect turn the same insert configuration into
 * equal SQL text and parameters, for each table that the schema exports. The statements are
 * generated but not run, so the in-memory database needs no tables.
 */
import { getTableColumns, is, sql } from 'drizzle-orm';
import { SQLiteSyncDialect, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { expect, test } from 'vitest';
import { InsertDialect } from './insert-dialect.ts';
import { createLocalSqliteDb } from './local-sqlite.ts';
import * as schema from './schema.ts';

const tables = Object.values(schema).filter(each => is(each, SQLiteTable)) as SQLiteTable[];

test("writes every table's inserts exactly as the query builder would", () => {
  const db = createLocalSqliteDb(':memory:');
  const [quick, plain] = [new InsertDialect(), new SQLiteSyncDialect()];
  expect(tables.length).toBe(63);
  for (const table of tables) {
    const columns = Object.entries(getTableColumns(table));
    const sample = { date: new Date(5), json: { a: 1 }, boolean: true, number: 7, string: 'text' } as Record<
      string,
      unknown
    >;
    const full = Object.fromEntries(columns.map(([field, { dataType }]) => [field, sample[dataType] ?? null]));
    const [first = ''] = Object.keys(full);
    // The last case puts two rows in one statement: an SQL expression in place of a value, then a
    // field that is present but undefined, which must fall back to the default like an omitted
    // one.
    for (const rows of [
      full,
      { [first]: full[first] },
      [{ [first]: sql`lower('A')` }, { ...full, [first]: undefined }],
    ]) {
      const query = db.insert(table).values(rows as never) as unknown as {
        config: Parameters<typeof quick.buildInsertQuery>[0];
      };
      const write = (dialect: SQLiteSyncDialect) => dialect.sqlToQuery(dialect.buildInsertQuery(query.config));
      expect(write(quick)).toMatchObject({ sql: write(plain).sql, params: write(plain).params });
    }
  }
  db.close();
});
