// Bulk changes to an installed app's collections: seed rows, unique indexes, and rows copied from the service.
import { randomUUID } from 'node:crypto';
import { eq, type SQL, sql } from 'drizzle-orm';
import { ownField } from '#base/records.ts';
import { asExpectedAppDataError } from '#infra/db/constraint-errors.ts';
import { atomicWrite, db } from '#infra/db/db.ts';
import { collections } from '#infra/db/schema.ts';
import { type AppData, isRowAuditKey } from '#platform/dsl/document/data.ts';
import { type AppScope, ensureCollection, findCollection, newCollection } from './registry.ts';
import { collectionTable, createTableSql, fieldIndexName, indexExpression, jsonExtractSql } from './store.ts';

type Row = Readonly<Record<string, unknown>>;

/** The `owner_key` of the rows that came with an app. */
const SAMPLE_OWNER_KEY = 'sample';

/** Creates the missing collections that declare `seed` or `unique`, and makes all unique indexes match the document. */
export async function applyDeclaredCollections(app: AppScope, declared: AppData['collections'] = {}): Promise<void> {
  const creations: SQL[] = [];
  for (const [name, { seed, unique }] of Object.entries(declared)) {
    if ((seed || unique) && !(await findCollection(app, name))) creations.push(...createSeededSql(app, name, seed));
  }
  // One transaction: a collection that existed without its seed rows would never get them, and after each change of the
  // schema, all other connections read that again.
  await transaction(creations);
  for (const { id, name } of await db.select().from(collections).where(eq(collections.appId, app.appId))) {
    await syncUniqueIndexes(id, name, ownField(declared, name)?.unique ?? []);
  }
}

function createSeededSql(app: AppScope, name: string, seed: readonly Row[] = []): SQL[] {
  const collection = newCollection(app, name);
  const rows = seed.map(row => Object.fromEntries(Object.entries(row).filter(([key]) => !isRowAuditKey(key))));
  return [
    db.insert(collections).values(collection).getSQL(),
    createTableSql(collection.id),
    ...insertSamplesSql(collection.id, rows),
  ];
}

async function syncUniqueIndexes(collectionId: string, name: string, fields: readonly string[]): Promise<void> {
  const table = collectionTable(collectionId);
  const indexes = await db.all<{ name: string }>(
    sql`SELECT name FROM pragma_index_list(${table}) WHERE "unique" AND origin = 'c'`,
  );
  const existing = new Set(indexes.map(index => index.name));
  const wanted = new Map(fields.map(field => [fieldIndexName(collectionId, field), field]));
  const unwanted = [...existing].filter(index => !wanted.has(index));
  await transaction(unwanted.map(index => sql`DROP INDEX ${sql.identifier(index)}`));
  for (const [index, field] of wanted) {
    if (existing.has(index)) continue;
    try {
      // A query may have created a plain index with this name. The rollback restores it if the rows clash.
      await transaction([
        createTableSql(collectionId),
        sql`DROP INDEX IF EXISTS ${sql.identifier(index)}`,
        sql`CREATE UNIQUE INDEX ${sql.identifier(index)} ON ${sql.raw(table)} (${sql.raw(indexExpression(field))})`,
      ]);
    } catch (error) {
      if (!asExpectedAppDataError(error)) throw error;
      console.warn(`[install] "${field}" is not enforced as unique in "${name}": existing rows have duplicates`);
    }
  }
}

/**
 * Replaces a collection's sample rows with the service's and returns the number written. The Builder's preview shares its
 * tables with the installed app, so this writes nothing once a sample row was edited or deleted here. Rows added here
 * stay, and win over a clashing sample. Rows that name the account `accountId` name the device's user here.
 */
export async function replaceCopiedRows(
  app: AppScope,
  name: string,
  rows: readonly Row[],
  accountId?: string | null,
): Promise<number> {
  const { id, schemaJson } = await ensureCollection(app, name);
  const table = sql.raw(collectionTable(id));
  const { sampleRows } = schemaJson;
  // Older hosts didn't mark the samples. Theirs are the rows that the device's user didn't create.
  const isSample =
    sampleRows === undefined
      ? sql`${jsonExtractSql('_createdBy')} IS NOT ${app.tenantId}`
      : sql`owner_key IS ${SAMPLE_OWNER_KEY}`;
  const found = await db.get<{ total: number; edited: number }>(
    sql`SELECT count(*) AS total, total(updated_at <> created_at) AS edited FROM ${table} WHERE ${isSample}`,
  );
  if (found.edited > 0 || found.total < (sampleRows ?? 0)) return 0;
  const samples = accountId ? rows.map(row => withUserId(row, accountId, app.tenantId)) : rows;
  const [, inserted] = await transaction([
    sql`DELETE FROM ${table} WHERE ${isSample}`,
    ...insertSamplesSql(id, samples),
  ]);
  return inserted ?? 0;
}

function withUserId(row: Row, from: string, to: string): Row {
  const json = JSON.stringify(row);
  const quoted = JSON.stringify(from);
  // Far faster than a callback of `JSON.parse`.
  return json.includes(quoted) ? JSON.parse(json.replaceAll(quoted, JSON.stringify(to))) : row;
}

/**
 * Inserts the rows and records how many there are. `_id` and `_version` become columns. A row that clashes on its id or
 * on a unique field is skipped.
 */
function insertSamplesSql(collectionId: string, rows: readonly Row[]): SQL[] {
  const values = rows.map(({ _id, _version, ...data }) => [
    typeof _id === 'string' && _id !== '' ? _id : randomUUID(),
    JSON.stringify(data),
    typeof _version === 'number' ? _version : 0,
  ]);
  const now = Date.now();
  return [
    sql`INSERT OR IGNORE INTO ${sql.raw(collectionTable(collectionId))}
      (id, data, version, created_at, updated_at, owner_key)
      SELECT value ->> 0, value ->> 1, value ->> 2, ${now}, ${now}, ${SAMPLE_OWNER_KEY}
      FROM json_each(${JSON.stringify(values)})`,
    sql`UPDATE collections SET schema = json_object('sampleRows', changes()) WHERE id = ${collectionId}`,
  ];
}

/**
 * Returns the number of rows that each query changed. On the device, collection tables live in the platform database.
 */
const transaction = (queries: readonly SQL[]): Promise<number[]> =>
  atomicWrite(handle => queries.map(query => ({ run: () => handle.run(query) })));
