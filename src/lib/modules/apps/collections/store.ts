// Each collection has its own table, created on the first insert. Expression indexes on JSON fields are created when a
// query could use them.
import { type SQL, sql } from 'drizzle-orm';
import { fnv1a32 } from '#base/fnv1a32.ts';
import { KeyedQueue } from '#base/keyed-queue.ts';
import type { Db } from '#infra/db/handle.ts';
import { collectMessage } from '#infra/errors.ts';

export const UUID_RE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const INDEXABLE_FIELD_RE = /^[A-Za-z_][A-Za-z0-9_]{0,63}$/;
/** Per collection. Queries choose their fields freely, and every index grows the file and slows writes. */
const MAX_QUERY_INDEXES = 32;

/** The 32 hex digits used in a collection's table and index names. Only UUIDs pass, since they go into raw SQL. */
function hexDigitsOf(collectionId: string): string {
  if (!UUID_RE.test(collectionId)) throw new Error(`invalid collectionId for table name: ${collectionId}`);
  return collectionId.replaceAll('-', '');
}

export const collectionTable = (collectionId: string): string => `c_${hexDigitsOf(collectionId)}`;

/** SQLite names only the index when a unique field clashes. A name that isn't plain follows a `$` as UTF-8 in hex. */
export const fieldIndexName = (collectionId: string, field: string): string =>
  `ix_${hexDigitsOf(collectionId)}_${isIndexableField(field) ? field : `$${Buffer.from(field).toString('hex')}`}`;

export function createTableSql(collectionId: string): SQL {
  const columns =
    'id TEXT PRIMARY KEY, data TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 0, ' +
    'created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, owner_key TEXT';
  return sql.raw(`CREATE TABLE IF NOT EXISTS ${collectionTable(collectionId)} (${columns})`);
}

export async function ensureCollectionTable(collections: Db, collectionId: string): Promise<void> {
  await collections.run(createTableSql(collectionId));
}

export const dropTableSql = (collectionId: string): SQL =>
  sql.raw(`DROP TABLE IF EXISTS ${collectionTable(collectionId)}`);

export async function dropCollectionTable(collections: Db, collectionId: string): Promise<void> {
  withOwnerKey.get(collections)?.delete(collectionId);
  await collections.run(dropTableSql(collectionId));
}

/** Per database, the collections known to have the `owner_key` column and its index. */
const withOwnerKey = new WeakMap<Db, Set<string>>();

/** Migrates a table that was created before the `owner_key` column existed. */
export async function ensureOwnerKeyColumn(collections: Db, collectionId: string): Promise<void> {
  const migrated = withOwnerKey.getOrInsertComputed(collections, () => new Set());
  if (migrated.has(collectionId)) return;
  const table = collectionTable(collectionId);
  const column = await collections.all(
    sql.raw(`SELECT 1 AS n FROM pragma_table_info('${table}') WHERE name = 'owner_key'`),
  );
  if (column.length === 0) {
    try {
      await collections.run(sql.raw(`ALTER TABLE ${table} ADD COLUMN owner_key TEXT`));
    } catch (error) {
      // A concurrent call added it.
      if (!collectMessage(error).toLowerCase().includes('duplicate column')) throw error;
    }
  }
  await collections.run(sql.raw(`CREATE INDEX IF NOT EXISTS ixo_${hexDigitsOf(collectionId)} ON ${table} (owner_key)`));
  migrated.add(collectionId);
}

/** Concurrent queries would all count the indexes before any of them adds one. */
const indexCreations = new KeyedQueue();

/**
 * Creates the index for filtering or sorting by these fields in this order, if all of them are indexable and the
 * collection has room for it. Returns whether the index exists.
 */
export async function ensureCompositeIndex(
  collections: Db,
  collectionId: string,
  fields: readonly string[],
  ownerKeyLead: boolean,
): Promise<boolean> {
  const [first] = fields;
  if (first === undefined || !fields.every(isIndexableField)) return false;
  const digits = hexDigitsOf(collectionId);
  const single = fields.length === 1 && !ownerKeyLead;
  const name = single
    ? fieldIndexName(collectionId, first)
    : `ixq_${digits}_${ownerKeyLead ? 'o' : ''}${fieldsToken(fields)}`;
  const expressions = fields.map(indexExpression);
  if (ownerKeyLead) expressions.unshift('owner_key');
  const table = collectionTable(collectionId);
  return indexCreations.run(collectionId, async () => {
    const existing = await collections.all<{ name: string }>(
      sql.raw(`SELECT name FROM pragma_index_list('${table}') WHERE name GLOB 'ix_*' OR name GLOB 'ixq_*'`),
    );
    if (existing.some(index => index.name === name)) return true;
    if (existing.length >= MAX_QUERY_INDEXES) return false;
    await collections.run(sql.raw(`CREATE INDEX IF NOT EXISTS ${name} ON ${table} (${expressions.join(', ')})`));
    return true;
  });
}

export const isIndexableField = (name: string): boolean => INDEXABLE_FIELD_RE.test(name);

/** A short hash of a field list, for index names. */
export const fieldsToken = (fields: readonly string[]): string =>
  fnv1a32(fields.join(' ')).toString(16).padStart(8, '0');

/** The `owner_key` of a viewer's rows in a per-user collection. */
export const viewerOwnerKey = ({ kind, id }: { readonly kind: 'user' | 'guest'; readonly id: string }): string =>
  `${kind === 'user' ? 'u' : 'g'}:${id}`;

const literalPath = (field: string) => `'${quotedPath(field).replaceAll("'", "''")}'`;
const quotedPath = (field: string) => `$.${isIndexableField(field) ? field : JSON.stringify(field)}`;

/** An index can't have parameters. */
export const indexExpression = (field: string): string => `json_extract(data, ${literalPath(field)})`;

/**
 * The JSON path of a field. SQLite only uses an expression index if the query repeats the expression literally, so
 * indexable names are inlined. Other names are bound as parameters.
 */
export const jsonPathSql = (field: string): SQL =>
  isIndexableField(field) ? sql.raw(literalPath(field)) : sql`${quotedPath(field)}`;

export const jsonExtractSql = (field: string): SQL => sql`json_extract(data, ${jsonPathSql(field)})`;
export const jsonTypeSql = (field: string): SQL => sql`json_type(data, ${jsonPathSql(field)})`;

/** True for rows whose field is the user's id or a list that holds it. */
export const assigneeMatchSql = (field: string, userId: string): SQL =>
  sql`EXISTS (SELECT 1 FROM json_each(data, ${jsonPathSql(field)}) WHERE json_each.value = ${userId})`;
