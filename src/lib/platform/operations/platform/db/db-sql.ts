import { type SQL, sql } from 'drizzle-orm';
import { collectMessage } from '#infra/errors.ts';
import {
  ensureCompositeIndex,
  isIndexableField,
  jsonExtractSql,
  jsonPathSql,
  jsonTypeSql,
} from '#modules/apps/collections/store.ts';
import { OperationParamsError } from '#platform/operations/operation.ts';
import type { RowAccess } from './db-access.ts';

export type Where = Readonly<Record<string, unknown>>;

const isComparableValue = (value: unknown) => typeof value !== 'object' || value === null;

/** Whether all filter values are scalars. Arrays and objects can't be compared with a field. */
export const isComparable = (where: Where): boolean => Object.values(where).every(isComparableValue);

function matches(field: string, value: unknown): SQL {
  if (!isComparableValue(value)) {
    throw new OperationParamsError(`where.${field}: rows can't be found by a list or an object`);
  }
  if (field === '_id') return sql`id = ${sql.param(value)}`;
  if (field === '_version') return sql`version = ${sql.param(value)}`;
  // Matches a stored null, not a missing field.
  if (value === null) return sql`${jsonTypeSql(field)} = 'null'`;
  const stored = typeof value === 'boolean' ? Number(value) : value;
  return sql`${jsonExtractSql(field)} = ${typeof stored === 'number' ? numberSql(stored) : sql.param(stored)}`;
}

/** Parsed as JSON, like the numbers in rows. The driver would bind a double, which doesn't equal a large integer. */
const numberSql = (value: number): SQL => sql`json_extract(${String(value)}, '$')`;

/** Casts integers to REAL: `node:sqlite` throws when it reads an integer beyond the safe range. */
export const readableSql = (value: SQL): SQL => sql`iif(typeof(${value}) = 'integer', ${value} * 1.0, ${value})`;

export function whereSql(where: Where, { limits }: Pick<RowAccess, 'limits'>): SQL {
  const clauses = [...Object.entries(where).map(([field, value]) => matches(field, value)), ...limits];
  return clauses.length > 0 ? sql` WHERE ${sql.join(clauses, sql` AND `)}` : sql``;
}

const SORT_COLUMNS = new Map([
  ['_id', sql`id`],
  ['_version', sql`version`],
  ['_createdAt', sql`created_at`],
  ['_updatedAt', sql`updated_at`],
]);

export interface SortKey {
  readonly field: string;
  readonly dir?: 'asc' | 'desc' | undefined;
}

export function orderSql(keys: readonly SortKey[]): SQL {
  const sorts = keys.map(({ field, dir }) => {
    const by = SORT_COLUMNS.get(field) ?? jsonExtractSql(field);
    return dir === 'desc' ? sql`${by} DESC` : sql`${by} ASC`;
  });
  return sorts.length > 0 ? sql` ORDER BY ${sql.join(sorts, sql`, `)}` : sql``;
}

export function pageSql(limit: number | undefined, offset: number | undefined): SQL {
  if (limit === undefined && offset === undefined) return sql``;
  return sql` LIMIT ${limit ?? -1} OFFSET ${offset ?? 0}`;
}

/** D1 lets a function have 32 arguments: the row's JSON, and two for each field. */
const MAX_SET_FIELDS = 15;

/** A row's JSON with these fields set. */
export function patchSql(fields: readonly (readonly [string, unknown])[]): SQL {
  let data = sql`data`;
  for (let start = 0; start < fields.length; start += MAX_SET_FIELDS) {
    const pairs = fields
      .slice(start, start + MAX_SET_FIELDS)
      .map(([field, value]) => sql`${jsonPathSql(field)}, ${jsonSetValue(value)}`);
    data = sql`json_set(${data}, ${sql.join(pairs, sql`, `)})`;
  }
  return data;
}

/** Non-strings go through JSON: the driver binds every number as a double, so 1 would be stored as 1.0. */
const jsonSetValue = (value: unknown): SQL =>
  typeof value === 'string' ? sql`${value}` : sql`json(${JSON.stringify(value)})`;

/** A row's JSON with `by` added to the field. Integers stay integers. */
export const sumSql = (field: string, by: number): SQL =>
  sql`json_set(data, ${jsonPathSql(field)}, COALESCE(${jsonExtractSql(field)}, 0) + ${numberSql(by)})`;

const ensuredQueryIndexes = new Set<string>();
/** An index of more fields takes longer to build than it saves. */
const MAX_INDEX_FIELDS = 8;

/** Creates an index for the query, once per field combination. The query still runs if that fails. */
export async function ensureQueryIndex(
  { db, collectionId, ownerKey }: RowAccess,
  where: Where,
  sortKeys: readonly SortKey[],
): Promise<void> {
  const isPlain = (field: string) => !field.startsWith('_') && isIndexableField(field);
  const equal = Object.keys(where).filter(isPlain).sort();
  const sorted = sortKeys.map(({ field }) => field).filter(isPlain);
  const fields = [...new Set([...equal, ...sorted])];
  // An id already finds its row.
  if (fields.length === 0 || fields.length > MAX_INDEX_FIELDS || Object.hasOwn(where, '_id')) return;
  const ownerLeads = ownerKey !== undefined;
  const key = `${collectionId}:${ownerLeads ? 'o:' : ''}${fields.join(',')}`;
  if (ensuredQueryIndexes.has(key)) return;
  try {
    if (await ensureCompositeIndex(db, collectionId, fields, ownerLeads)) ensuredQueryIndexes.add(key);
  } catch (error) {
    console.warn(`[kivo] auto-index ${collectionId} (${fields.join(',')}) failed:`, collectMessage(error));
  }
}
