// Bulk changes to an installed app's collections: seed rows, unique indexes, and rows copied from the service.
import { randomUUID } from 'node:crypto';
import { eq, type SQL, sql } from 'drizzle-orm';
import { ownField } from '#base/records.ts';
import { asExpectedAppDataError } from '#infra/db/constraint-errors.ts';
import { atomicWrite, db } from '#infra/db/db.ts';
import { collections } from '#infra/db/schema.ts';
import { type AppData, isRowAuditKey } from '#platform/dsl/document/data.ts';
import { type AppScope, type Collection, ensureCollection, findCollection, newCollection } from './registry.ts';
import { collectionTable, createTableSql, fieldIndexName, indexExpression, jsonExtractSql, UUID_RE } from './store.ts';

type Row = Readonly<Record<string, unknown>>;

/** The `owner_key` of the rows that came with an app. */
const SAMPLE_OWNER_KEY = 'sample';
/** Begins the `owner_key` of those whose id differs from the service's, which follows. */
const SERVICE_ID_MARK = `${SAMPLE_OWNER_KEY}:`;

/** Creates the missing collections that declare `seed` or `unique`, and makes all unique indexes match the document. */
export async function applyDeclaredCollections(app: AppScope, declared: AppData['collections'] = {}): Promise<void> {
  const creations: SQL[] = [];
  const indexes: SQL[] = [];
  for (const [name, { seed, unique }] of Object.entries(declared)) {
    if (!(seed || unique) || (await findCollection(app, name))) continue;
    const collection = newCollection(app, name);
    creations.push(...createSeededSql(collection, seed));
    for (const field of unique ?? []) indexes.push(...uniqueIndexSql(collection.id, field));
  }
  // One transaction: a collection that existed without its seed rows would never get them, and after each change of the
  // schema, all other connections read that again.
  try {
    await transaction([...creations, ...indexes]);
  } catch (error) {
    // Some seed rows have duplicates, which are reported below.
    if (!asExpectedAppDataError(error)) throw error;
    await transaction(creations);
  }
  for (const { id, name } of await db.select().from(collections).where(eq(collections.appId, app.appId))) {
    await syncUniqueIndexes(id, name, ownField(declared, name)?.unique ?? []);
  }
}

function createSeededSql(collection: ReturnType<typeof newCollection>, seed: readonly Row[] = []): SQL[] {
  const rows = seed.map(row => Object.fromEntries(Object.entries(row).filter(([key]) => !isRowAuditKey(key))));
  return [
    db.insert(collections).values(collection).getSQL(),
    createTableSql(collection.id),
    ...insertSamplesSql(collection.id, rows.map(toSample)),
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
      await transaction([createTableSql(collectionId), ...uniqueIndexSql(collectionId, field)]);
    } catch (error) {
      if (!asExpectedAppDataError(error)) throw error;
      console.warn(`[install] "${field}" is not enforced as unique in "${name}": existing rows have duplicates`);
    }
  }
}

function uniqueIndexSql(collectionId: string, field: string): SQL[] {
  const index = sql.identifier(fieldIndexName(collectionId, field));
  const table = sql.raw(collectionTable(collectionId));
  return [
    // A query may have created a plain index with this name. The rollback restores it if the rows clash.
    sql`DROP INDEX IF EXISTS ${index}`,
    sql`CREATE UNIQUE INDEX ${index} ON ${table} (${sql.raw(indexExpression(field))})`,
  ];
}

/**
 * Replaces the sample rows of each collection with the service's and returns the number written. The Builder's preview
 * shares its tables with the installed app, so this writes nothing to a collection once a sample row was edited or deleted
 * here. Rows added here stay, and win over a clashing sample. They may name a sample row by its id, so it keeps the one that
 * it has here. Rows that name the account `accountId` name the device's user here.
 */
export async function replaceCopiedRows(
  app: AppScope,
  rowsByCollection: Readonly<Record<string, readonly Row[]>>,
  accountId?: string | null,
): Promise<number> {
  const localIds = new Map(accountId ? [[accountId, app.tenantId]] : []);
  const copies: [Collection, Sample[]][] = [];
  for (const [name, rows] of Object.entries(rowsByCollection)) {
    const collection = await ensureCollection(app, name);
    const samples = await withLocalIds(app, collection, rows);
    for (const { id, serviceId } of samples) if (id && serviceId) localIds.set(serviceId, id);
    copies.push([collection, samples]);
  }
  let written = 0;
  for (const [collection, samples] of copies) {
    const copied = samples.map(sample => ({ ...sample, fields: replaceTexts(sample.fields, localIds) as Row }));
    written += await replaceSamples(app, collection, copied);
  }
  return written;
}

/** Older hosts didn't mark the samples. Theirs are the rows that the device's user didn't create. */
const isSampleSql = ({ tenantId }: AppScope, { schemaJson }: Collection): SQL =>
  schemaJson.sampleRows === undefined
    ? sql`${jsonExtractSql('_createdBy')} IS NOT ${tenantId}`
    : sql`owner_key GLOB ${`${SAMPLE_OWNER_KEY}*`}`;

/**
 * Both sides create the document's rows with ids of their own. So a row with an unknown id is looked up by its content,
 * unless the author chose the id: the document may name it, and a text such as "work" needn't be a reference.
 */
async function withLocalIds(app: AppScope, collection: Collection, rows: readonly Row[]): Promise<Sample[]> {
  const existing = await db.all<{ id: string; data: string; owner_key: string | null }>(
    sql`SELECT id, data, owner_key FROM ${sql.raw(collectionTable(collection.id))} WHERE ${isSampleSql(app, collection)}`,
  );
  const serviceIds = new Set(rows.map(({ _id }) => _id));
  const byServiceId = new Map<string | undefined, string>();
  const byContent = new Map<string, string[]>();
  for (const { id, data, owner_key: mark } of existing) {
    const serviceId = mark?.startsWith(SERVICE_ID_MARK) ? mark.slice(SERVICE_ID_MARK.length) : id;
    if (serviceIds.has(serviceId)) byServiceId.set(serviceId, id);
    else byContent.getOrInsertComputed(contentOf(JSON.parse(data)), () => []).push(id);
  }
  return rows.map(row => {
    const sample = toSample(row);
    const isGenerated = sample.id === undefined || UUID_RE.test(sample.id);
    const id = byServiceId.get(sample.id) ?? (isGenerated && byContent.get(contentOf(sample.fields))?.pop());
    return id ? { ...sample, id, serviceId: sample.id } : sample;
  });
}

function contentOf(fields: Row): string {
  const own = Object.entries(fields).filter(([name]) => !isRowAuditKey(name));
  return JSON.stringify(own.sort(([a], [b]) => (a < b ? -1 : 1)));
}

async function replaceSamples(app: AppScope, collection: Collection, samples: readonly Sample[]): Promise<number> {
  const { id, schemaJson } = collection;
  const table = sql.raw(collectionTable(id));
  const isSample = isSampleSql(app, collection);
  const found = await db.get<{ total: number; edited: number }>(
    sql`SELECT count(*) AS total, total(updated_at <> created_at) AS edited FROM ${table} WHERE ${isSample}`,
  );
  if (found.edited > 0 || found.total < (schemaJson.sampleRows ?? 0)) return 0;
  const [, inserted] = await transaction([
    sql`DELETE FROM ${table} WHERE ${isSample}`,
    ...insertSamplesSql(id, samples),
  ]);
  return inserted ?? 0;
}

function replaceTexts(value: unknown, replacements: ReadonlyMap<unknown, string>): unknown {
  if (typeof value !== 'object' || value === null) return replacements.get(value) ?? value;
  if (Array.isArray(value)) return value.map(item => replaceTexts(item, replacements));
  // Votes, for example, have ids as their keys.
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [replacements.get(name) ?? name, replaceTexts(item, replacements)]),
  );
}

/** A row of the document, or of the service. */
interface Sample {
  /** Without one, it gets a new one. */
  readonly id: string | undefined;
  /** The id that the service has for it. */
  readonly serviceId?: string | undefined;
  readonly version: number;
  readonly fields: Row;
}

const toSample = ({ _id, _version, ...fields }: Row): Sample => ({
  id: typeof _id === 'string' && _id !== '' ? _id : undefined,
  version: typeof _version === 'number' ? _version : 0,
  fields,
});

/** Inserts the rows and records how many there are. A row that clashes on its id or on a unique field is skipped. */
function insertSamplesSql(collectionId: string, samples: readonly Sample[]): SQL[] {
  const values = samples.map(({ id = randomUUID(), serviceId = id, version, fields }) => [
    id,
    JSON.stringify(fields),
    version,
    serviceId === id ? SAMPLE_OWNER_KEY : SERVICE_ID_MARK + serviceId,
  ]);
  const now = Date.now();
  return [
    sql`INSERT OR IGNORE INTO ${sql.raw(collectionTable(collectionId))}
      (id, data, version, created_at, updated_at, owner_key)
      SELECT value ->> 0, value ->> 1, value ->> 2, ${now}, ${now}, value ->> 3
      FROM json_each(${JSON.stringify(values)})`,
    sql`UPDATE collections SET schema = json_object('sampleRows', changes()) WHERE id = ${collectionId}`,
  ];
}

/**
 * Returns the number of rows that each query changed. On the device, collection tables live in the platform database.
 */
const transaction = (queries: readonly SQL[]): Promise<number[]> =>
  atomicWrite(handle => queries.map(query => ({ run: () => handle.run(query) })));
