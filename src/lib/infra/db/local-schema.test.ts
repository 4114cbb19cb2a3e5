/*
 * Derives the DDL from the declared tables and compares it with the committed list that
 * `ensureLocalPlatformSchema` executes. `creationOf` renders each table with its indexes, and the
 * test writes the result as the source text of a module. The comparison is textual, so order,
 * quoting and whitespace count too.
 */
import { getTableConfig, type SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { expect, test } from 'vitest';
import { LOCAL_PLATFORM_DDL } from './local-schema.generated.ts';
import * as schema from './schema.ts';

const quote = (name: string) => `\`${name}\``;

function defaultOf({ hasDefault, default: value }: SQLiteColumn): string {
  if (!hasDefault) return '';
  if (typeof value === 'number' || typeof value === 'boolean') return ` DEFAULT ${value}`;
  // A JSON default becomes its quoted text: an empty array gives ` DEFAULT '[]'`.
  return ` DEFAULT '${typeof value === 'string' ? value : JSON.stringify(value)}'`;
}

/** The DDL of a declared table: the table first, then its indexes in declaration order. */
function creationOf(table: SQLiteTable): string[] {
  const { name, columns, primaryKeys, foreignKeys, indexes } = getTableConfig(table);
  const items = [
    ...columns.map(
      column =>
        `${quote(column.name)} ${column.getSQLType()}${column.primary ? ' PRIMARY KEY' : ''}${defaultOf(column)}${column.notNull ? ' NOT NULL' : ''}`,
    ),
    ...primaryKeys.map(key => `PRIMARY KEY(${key.columns.map(column => quote(column.name)).join(', ')})`),
    ...foreignKeys.map(key => {
      const { columns, foreignTable, foreignColumns } = key.reference();
      const [from, to] = [columns, foreignColumns].map(list => list.map(column => quote(column.name)).join(','));
      const rules = `ON UPDATE ${key.onUpdate ?? 'no action'} ON DELETE ${key.onDelete ?? 'no action'}`;
      return `FOREIGN KEY (${from}) REFERENCES ${quote(getTableConfig(foreignTable).name)}(${to}) ${rules}`;
    }),
  ];
  return [
    `CREATE TABLE IF NOT EXISTS ${quote(name)} (\n\t${items.join(',\n\t')}\n);\n`,
    ...indexes.map(({ config }) => {
      // The cast holds only for indexes on plain columns, since an SQL expression has no column
      // name.
      const on = config.columns.map(column => quote((column as SQLiteColumn).name)).join(',');
      return `CREATE ${config.unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${quote(config.name)} ON ${quote(name)} (${on});`;
    }),
  ];
}

test('the committed DDL matches the declared tables', async () => {
  const tables = Object.values(schema).filter(value => value instanceof SQLiteTable);
  const byName = new Map(tables.map(table => [getTableConfig(table).name, table]));
  // Sorting by name keeps the output independent of export order. A foreign key may then name a
  // table created later, which SQLite accepts.
  const derived = [...byName.keys()].sort().flatMap(name => creationOf(byName.get(name) as SQLiteTable));
  const lines = derived.map(statement => {
    const text = JSON.stringify(statement);
    // JSON escapes newlines and tabs. A statement containing `DEFAULT 'x'` stays in double quotes,
    // because its own quotes would end a single-quoted literal.
    return `  ${text.includes("'") ? text : text.replace(/^"|"$/g, "'")},\n`;
  });
  // After changing the schema, `vitest -u` regenerates the file.
  await expect(
    `// Made from the declarations in schema/ by local-schema.test.ts.\nexport const LOCAL_PLATFORM_DDL: readonly string[] = [\n${lines.join('')}];\n`,
  ).toMatchFileSnapshot('./local-schema.generated.ts');
  // The list was imported before `vitest -u` could rewrite it, so these counts still see the old
  // statements in that run.
  const count = (start: string) => LOCAL_PLATFORM_DDL.filter(statement => statement.startsWith(start)).length;
  expect([count('CREATE TABLE'), count('CREATE INDEX'), count('CREATE UNIQUE INDEX')]).toEqual([63, 91, 35]);
});
