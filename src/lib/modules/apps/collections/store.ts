// Each collection of an app has a table of its own, made when its first row comes. Indexes over fields inside the rows'
// JSON are made when a query could use them.
import { type SQL, sql } from 'drizzle-orm';
import { fnv1a32 } from '#base/fnv1a32.ts';
import type { Db } from '#infra/db/handle.ts';
import { collectMessage } from '#infra/errors.ts';

const UUID_RE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const INDEXABLE_FIELD_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;

/** The 32 digits that name a collection's table and indexes. Nothing but a UUID gets into a name. */
function digitsOf(collectionId: string): string {
  if (!UUID_RE.test(collectionId)) throw new Error(`invalid collectionId for table name: ${collectionId}`);
  return collectionId.replaceAll('-', '');
}

export const collectionTable = (collectionId: string): string => `c_${digitsOf(collectionId)}`;

export async function ensureCollectionTable(collections: Db, collectionId: string): Promise<void> {
  const columns =
    'id TEXT PRIMARY KEY, data TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 0, ' +
    'created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, owner_key TEXT';
  await collections.run(sql.raw(`CREATE TABLE IF NOT EXISTS ${collectionTable(collectionId)} (${columns})`));
}

export async function dropCollectionTable(collections: Db, collectionId: string): Promise<void> {
  withOwnerKey.get(collections)?.delete(collectionId);
  await collections.run(sql.raw(`DROP TABLE IF EXISTS ${collectionTable(collectionId)}`));
}

/** The collections of each database that are known to have the owner key and its index. */
const withOwnerKey = new WeakMap<Db, Set<string>>();

/** Adds the owner key to a table that was made before rows had one. */
export async function ensureOwnerKeyColumn(collections: Db, collectionId: string): Promise<void> {
  const known = withOwnerKey.getOrInsertComputed(collections, () => new Set());
  if (known.has(collectionId)) return;
  const table = collectionTable(collectionId);
  const column = await collections.all(
    sql.raw(`SELECT 1 AS n FROM pragma_table_info('${table}') WHERE name = 'owner_key'`),
  );
  if (column.length === 0) {
    try {
      await collections.run(sql.raw(`ALTER TABLE ${table} ADD COLUMN owner_key TEXT`));
    } catch (error) {
      // Somebody else added it meanwhile.
      if (!collectMessage(error).toLowerCase().includes('duplicate column')) throw error;
    }
  }
  await collections.run(sql.raw(`CREATE INDEX IF NOT EXISTS ixo_${digitsOf(collectionId)} ON ${table} (owner_key)`));
  known.add(collectionId);
}

/** Makes the index for queries that filter or sort by these fields, in this order, as far as all can be indexed. */
export async function ensureCompositeIndex(
  collections: Db,
  collectionId: string,
  fields: readonly string[],
  ownerKeyLead: boolean,
): Promise<void> {
  if (fields.length === 0 || !fields.every(isIndexableField)) return;
  const digits = digitsOf(collectionId);
  const single = fields.length === 1 && !ownerKeyLead;
  const name = single ? `ix_${digits}_${fields[0]}` : `ixq_${digits}_${ownerKeyLead ? 'o' : ''}${fieldsToken(fields)}`;
  const expressions = fields.map(field => `json_extract(data, ${literalPath(field)})`);
  if (ownerKeyLead) expressions.unshift('owner_key');
  const on = `${collectionTable(collectionId)} (${expressions.join(', ')})`;
  await collections.run(sql.raw(`CREATE INDEX IF NOT EXISTS ${name} ON ${on}`));
}

export const isIndexableField = (name: string): boolean => INDEXABLE_FIELD_RE.test(name);

/** A short name for a list of fields. */
export const fieldsToken = (fields: readonly string[]): string =>
  fnv1a32(fields.join(' ')).toString(16).padStart(8, '0');

/** The partition of a per-user collection that is a viewer's own. */
export const viewerOwnerKey = ({ kind, id }: { readonly kind: 'user' | 'guest'; readonly id: string }): string =>
  `${kind === 'user' ? 'u' : 'g'}:${id}`;

const literalPath = (field: string) => `'$.${field}'`;

/**
 * The path of a field inside a row's JSON. SQLite uses an index only where a query repeats its text, so a name that can
 * be indexed stands in the statement itself. Any other name stays a value.
 */
export const jsonPathSql = (field: string): SQL =>
  isIndexableField(field) ? sql.raw(literalPath(field)) : sql`${`$.${JSON.stringify(field)}`}`;

export const jsonExtractSql = (field: string): SQL => sql`json_extract(data, ${jsonPathSql(field)})`;
export const jsonTypeSql = (field: string): SQL => sql`json_type(data, ${jsonPathSql(field)})`;

/** True for rows whose field is the user's id or a list that holds it. */
export const assigneeMatchSql = (field: string, userId: string): SQL =>
  sql`EXISTS (SELECT 1 FROM json_each(data, ${jsonPathSql(field)}) WHERE json_each.value = ${userId})`;
