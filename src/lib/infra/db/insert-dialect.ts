import { type Column, getTableColumns, getTableName, Param, SQL, type SQLChunk, StringChunk } from 'drizzle-orm';
import { type SQLiteInsertConfig, SQLiteSyncDialect, type SQLiteTable } from 'drizzle-orm/sqlite-core';

interface TableText {
  /** The INSERT statement up to and including `values`. */
  readonly head: string;
  /** Each column with the default that is used when a row omits it. */
  readonly columns: readonly (readonly [field: string, defaultValue: Param | undefined])[];
}

/**
 * Generates the same INSERT statements as Drizzle, several times faster: the column list and defaults are computed once
 * per table, and most rows of a wide table omit most columns.
 */
export class InsertDialect extends SQLiteSyncDialect {
  readonly #texts = new WeakMap<SQLiteTable, TableText>();

  override buildInsertQuery(config: SQLiteInsertConfig): SQL {
    const { table, values, onConflict, returning, withList, select } = config;
    if (select || withList?.length || !Array.isArray(values)) return super.buildInsertQuery(config);
    if (onConflict?.length || returning) return super.buildInsertQuery(config);
    const { head, columns } = this.#texts.getOrInsertComputed(table, tableText);
    const chunks: SQLChunk[] = [];
    let text = head;
    for (const [index, row] of values.entries()) {
      text += index === 0 ? '(' : ', (';
      for (const [position, [field, defaultValue]] of columns.entries()) {
        if (position > 0) text += ', ';
        const provided = row[field];
        const isProvided = provided !== undefined && !(provided instanceof Param && provided.value === undefined);
        const value = isProvided ? provided : defaultValue;
        if (value === undefined) {
          text += 'null';
        } else {
          chunks.push(new StringChunk(text), value);
          text = '';
        }
      }
      text += ')';
    }
    return new SQL([...chunks, new StringChunk(text)]);
  }
}

function tableText(table: SQLiteTable): TableText {
  const columns = Object.entries<Column>(getTableColumns(table));
  const quote = (name: string) => `"${name}"`;
  const names = columns.map(([, { name }]) => quote(name)).join(', ');
  return {
    head: `insert into ${quote(getTableName(table))} (${names}) values `,
    columns: columns.map(([field, column]) => [
      field,
      column.default === undefined || column.default === null ? undefined : new Param(column.default, column),
    ]),
  };
}
