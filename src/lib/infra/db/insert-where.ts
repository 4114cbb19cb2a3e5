// Conditional writes for `atomicWrite`, which can't read between its statements.
import { type Column, getTableColumns, SQL, sql } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { Db, Statement } from './handle.ts';

/** True if the previous statement of the transaction changed a row. */
export const PREVIOUS_APPLIED: SQL = sql`changes() = 1`;

/** A row to insert, whose values may be SQL expressions. */
export type RowOf<Table extends SQLiteTable> = {
  readonly [Field in keyof Table['$inferInsert']]: Table['$inferInsert'][Field] | SQL;
};

/** Builds `insert … select … where condition`, which inserts the row only if the condition holds when it runs. */
export function insertWhere<Table extends SQLiteTable>(
  handle: Db,
  table: Table,
  row: RowOf<Table>,
  condition: SQL,
): Statement {
  const values = Object.entries<Column>(getTableColumns(table)).map(([field, column]) => {
    const value = (row as Record<string, unknown>)[field] ?? column.default ?? null;
    return value instanceof SQL ? value : sql.param(value, column);
  });
  return handle.insert(table).select(sql`select ${sql.join(values, sql`, `)} where ${condition}`);
}
