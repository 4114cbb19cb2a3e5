import type { SQL } from 'drizzle-orm';
import { sql } from 'drizzle-orm';
import {
  ensureCompositeIndex,
  isIndexableField,
  jsonExtractSql,
  jsonPathSql,
  jsonTypeSql,
} from '#modules/apps/collections/store.ts';
import { OperationParamsError } from '#platform/operations/operation.ts';
import type { Reach } from './db-access.ts';

export type Where = Readonly<Record<string, unknown>>;

const isComparableValue = (value: unknown) => typeof value !== 'object' || value === null;

/** Whether every value of the filter can be compared with a field: lists and records can't. */
export const isComparable = (where: Where): boolean => Object.values(where).every(isComparableValue);

function matches(field: string, value: unknown): SQL {
  if (!isComparableValue(value)) {
    throw new OperationParamsError(`where.${field}: rows can't be found by a list or an object`);
  }
  if (field === '_id') return sql`id = ${sql.param(value)}`;
  if (field === '_version') return sql`version = ${sql.param(value)}`;
  // Only a stored null: a missing field is none.
  if (value === null) return sql`${jsonTypeSql(field)} = 'null'`;
  const stored = typeof value === 'boolean' ? Number(value) : value;
  return sql`${jsonExtractSql(field)} = ${typeof stored === 'number' ? numberSql(stored) : sql.param(stored)}`;
}

/** Read from JSON, as the numbers in rows are: the driver binds a double, which a large whole number there differs from. */
const numberSql = (value: number): SQL => sql`json_extract(${String(value)}, '$')`;

/** A value that the driver hands over whatever it is: it refuses large whole numbers, but no doubles. */
export const readableSql = (value: SQL): SQL => sql`iif(typeof(${value}) = 'integer', ${value} * 1.0, ${value})`;

export function whereSql(where: Where, { limits }: Pick<Reach, 'limits'>): SQL {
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

/** A row's JSON with these fields set. */
export function patchSql(fields: readonly (readonly [string, unknown])[]): SQL {
  if (fields.length === 0) return sql`data`;
  const pairs = fields.map(([field, value]) => sql`${jsonPathSql(field)}, ${jsonValueSql(value)}`);
  return sql`json_set(data, ${sql.join(pairs, sql`, `)})`;
}

/** As JSON text, or a whole number would be stored with a fraction: the driver binds every number as a double. */
const jsonValueSql = (value: unknown): SQL =>
  typeof value === 'string' ? sql`${value}` : sql`json(${JSON.stringify(value)})`;

/** The field's number and another one. Whole numbers stay whole. */
export const sumSql = (field: string, by: number): SQL =>
  sql`json_set(data, ${jsonPathSql(field)}, COALESCE(${jsonExtractSql(field)}, 0) + ${numberSql(by)})`;

const ensuredQueryIndexes = new Set<string>();

/** Makes the index that the query could use, once for each combination of fields. The query does without, if need be. */
export async function ensureQueryIndex(reach: Reach, where: Where, sortKeys: readonly SortKey[]): Promise<void> {
  const isPlain = (field: string) => !field.startsWith('_') && isIndexableField(field);
  const equal = Object.keys(where).filter(isPlain).sort();
  const sorted = sortKeys.map(({ field }) => field).filter(isPlain);
  const fields = [...new Set([...equal, ...sorted])];
  if (fields.length === 0) return;
  const ownerLeads = reach.ownerKey !== undefined;
  const key = `${reach.collectionId}:${ownerLeads ? 'o:' : ''}${fields.join(',')}`;
  if (ensuredQueryIndexes.has(key)) return;
  try {
    await ensureCompositeIndex(reach.db, reach.collectionId, fields, ownerLeads);
    ensuredQueryIndexes.add(key);
  } catch (error) {
    console.warn(`[kivo] auto-index ${reach.collectionId} (${fields.join(',')}) failed:`, (error as Error).message);
  }
}
