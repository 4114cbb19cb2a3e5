// An app's data: collections of JSON rows, returned as flat records. Fields starting with an underscore belong to the
// platform.
import { randomUUID } from 'node:crypto';
import { type SQL, sql } from 'drizzle-orm';
import { z } from 'zod';
import { errorMessage } from '#base/error-message.ts';
import { changedRows } from '#infra/db/db.ts';
import type { Db } from '#infra/db/handle.ts';
import { isStatementError } from '#infra/db/statement-errors.ts';
import { ExpectedError, innermostCause } from '#infra/errors.ts';
import { ensureCollection, findCollection } from '#modules/apps/collections/registry.ts';
import { jsonExtractSql } from '#modules/apps/collections/store.ts';
import { type StoredRow, toRecord } from '#modules/apps/collections/stored-row.ts';
import { isRowAuditKey, PLATFORM_ROW_KEYS } from '#platform/dsl/document/data.ts';
import { defineOperation, type OperationContext } from '#platform/operations/operation.ts';
import { AnyRecord } from '../any-record.ts';
import { openCollection, type RowAccess } from './db-access.ts';
import {
  ensureQueryIndex,
  isComparable,
  orderSql,
  pageSql,
  patchSql,
  readableSql,
  sumSql,
  type Where,
  whereSql,
} from './db-sql.ts';

const ALL_OWNERS_DESCRIPTION =
  "scope:\"user\" collections only: act on EVERY user's rows instead of just the caller's (e.g. a manager view). Allowed only when the app's access rules declare allOwners for this collection and the caller holds that role; rows then carry _owner (the user id, null for a guest).";

const CollectionName = z.string().describe("Collection name, e.g. 'employees'");
const AllOwners = z.boolean().optional().describe(ALL_OWNERS_DESCRIPTION);
const Count = z.int().min(0);

export const dbQuery = defineOperation({
  description:
    "Read rows from a collection. Optional `where` (see below), `orderBy` ([{field,dir}]), `limit`, `offset`, `select` (field projection). Each returned row includes _id and _version, plus _createdBy/_updatedBy (user ids the platform stamps when a signed-in user writes the row; absent for guest/scheduled writes) — `where: {_createdBy: <user id>}` finds that user's rows. `where` matches EXACT equality only ({field: value} finds rows whose field equals value) — there is NO substring, keyword, fuzzy or regex matching, so `where` CANNOT be used to search text and a near-miss returns [] rather than related rows. To find rows by topic or wording (FAQ / knowledge-base lookup), fetch a page with `limit` and pick the relevant rows yourself; a result smaller than your `limit` means you already have the whole collection (use platform.db.aggregate count for an exact total). When you DO know the exact value to match, filter/sort/paginate here rather than loading all rows and slicing client-side.",
  paramsSchema: z.object({
    collection: CollectionName,
    where: AnyRecord.optional().describe("Flat equality filter, e.g. {status: 'open'}. _id/_version also accepted."),
    orderBy: z
      .array(z.object({ field: z.string(), dir: z.enum(['asc', 'desc']).optional() }))
      .optional()
      .describe('Sort keys. field may be a data field or _id/_createdAt/_updatedAt/_version.'),
    limit: z.int().min(1).max(10_000).optional(),
    offset: z.int().min(0).optional(),
    select: z.array(z.string()).optional().describe('Project only these fields (plus _id/_version) into the result.'),
    allOwners: AllOwners,
  }),
  outputSchema: z.array(AnyRecord),
  // Looks the collection up without creating it, so reading an unknown name leaves no trace.
  // Access is checked before the filter: a caller who may not read gets the refusal even if the
  // filter could match nothing.
  async handler({ collection, where = {}, orderBy = [], limit, offset, select, allOwners }, context) {
    const found = await findCollection(context, collection);
    const rowAccess = found && (await openCollection('query', found, context, allOwners));
    // No rowAccess means there are no rows for this caller, such as a scheduled task in a per-user
    // collection. A filter with an object or array equals no value, so the result is empty without
    // a query.
    if (!rowAccess || !isComparable(where)) return [];
    // Comes before the SELECT so that this very query can already use the index.
    await ensureQueryIndex(rowAccess, where, orderBy);
    // The owner is only read across owners, where rows need it to be told apart; in other results
    // _owner doesn't appear.
    const owner = rowAccess.allOwners ? sql`, owner_key` : sql``;
    const rows = sql`SELECT id, version, data${owner} FROM ${rowAccess.table}${whereSql(where, rowAccess)}${orderSql(orderBy)}${pageSql(limit, offset)}`;
    // The rows are read inside the callback, so an error that only shows up while iterating is
    // handled as well.
    return orEmpty(() => readRecords(rowAccess.db, rows, select));
  },
});

/** The callers, too, hold the whole result in memory. */
const MAX_RESULT_LENGTH = 64 * 1024 * 1024;
/**
 * Counted for each record on top of its text, so that many tiny rows add up too: rows of {} count
 * 102 each and reach the limit after about 658,000.
 */
const RECORD_OVERHEAD = 100;

/** Refuses a result that is too long before it fills the memory. */
async function readRecords(db: Db, query: SQL, select: readonly string[] = []) {
  const records: Record<string, unknown>[] = [];
  let length = 0;
  // With iterate, rows arrive one at a time and the limit stops the read early. Without it, db.all
  // returns all rows at once, and the loop limits only the records built from them.
  for (const row of (db.iterate?.(query) ?? (await db.all(query))) as Iterable<StoredRow>) {
    const record = toRecord(row, select);
    // A projection is measured by what it keeps: selecting n from a row of 10 MB adds little more
    // than the overhead. Otherwise the stored text is measured, which saves writing the record as
    // JSON again.
    length += RECORD_OVERHEAD + (select.length > 0 ? JSON.stringify(record) : row.data).length;
    if (length > MAX_RESULT_LENGTH) {
      const message =
        'This is too much data to load at once. Ask for fewer rows or fields, or count and total them with platform.db.aggregate.';
      // Leaving the loop by an exception also closes the iterator, so no unfinished read keeps the
      // table locked.
      throw new ExpectedError(message, 'too_much_data');
    }
    records.push(record);
  }
  return records;
}

/**
 * Shared by all calls in this process and never emptied.
 */
const logged = new Set<string>();

/** A page repeats its queries after every change. */
function logOnce(text: string): void {
  // After 100 different texts nothing more is logged, which keeps the set small when texts differ
  // from call to call.
  if (logged.has(text) || logged.size === 100) return;
  logged.add(text);
  console.warn(text);
}

/** An invalid statement (a missing table, a bad JSON path) reads as no rows. Other database errors are rethrown. */
async function orEmpty<Rows>(read: () => PromiseLike<Rows> | Rows): Promise<Rows | []> {
  try {
    // The await is needed: a promise returned as it is would reject outside this try block.
    return await read();
  } catch (failure) {
    // The error from readRecords about too much data is no statement error either, so it passes
    // through to the caller.
    if (!isStatementError(failure)) throw failure;
    logOnce(`[kivo] a query failed, and its result is empty: ${errorMessage(innermostCause(failure))}`);
    return [];
  }
}

export const dbInsert = defineOperation({
  description:
    'Insert one or more rows into a collection in the current app. Batch inserts: pass all rows in ONE call via `rows: [...]` — never loop single-row inserts. The platform stamps _createdBy/_updatedBy itself (values you pass for them are ignored). Returns the number inserted and the new row IDs.',
  paramsSchema: z.object({
    collection: CollectionName.describe("Collection name, e.g. 'employees'. Created on first insert."),
    rows: z.array(AnyRecord).min(1).describe('Array of row objects to insert'),
  }),
  outputSchema: z.object({ inserted: Count, ids: z.array(z.string()) }),
  // ensureCollection is awaited first, so that even the very first insert has a collection whose
  // access can be checked.
  async handler({ collection, rows }, context) {
    const rowAccess = await openCollection('insert', await ensureCollection(context, collection), context);
    if (!rowAccess) return { inserted: 0, ids: [] };
    const user = auditUserId(context);
    // Guests and scheduled tasks have no user id, and their rows get no audit fields at all rather
    // than null ones.
    const auditFields = user === undefined ? {} : { _createdBy: user, _updatedBy: user };
    // Made here and not in the database, so that they can be returned in the order of the rows.
    const ids = rows.map(() => randomUUID());
    // Each row becomes a member of a JSON object under its id, which json_each later returns as
    // key and value. A UUID needs no escaping. The audit fields come last and would win over a
    // field of the same name.
    const members = rows.map(
      (row, at) => `"${ids[at]}":${JSON.stringify({ ...withoutPlatformKeys(row), ...auditFields })}`,
    );
    // Each part is one JSON object in one parameter, however many rows it holds. Three rows in two
    // parts give VALUES (?), (?), and json_each turns them back into three rows.
    const parts = splitBySize(members).map(part => sql`(${`{${part.join(',')}}`})`);
    const now = Date.now();
    // Only undefined leaves the column out; a null key would still be written.
    const [column, value] =
      rowAccess.ownerKey === undefined ? [sql``, sql``] : [sql`, owner_key`, sql`, ${rowAccess.ownerKey}`];
    // A single statement makes the insert atomic.
    await rowAccess.db.run(
      sql`INSERT INTO ${rowAccess.table} (id, data, version, created_at, updated_at${column}) SELECT key, value, 0, ${now}, ${now}${value} FROM (VALUES ${sql.join(parts, sql`, `)}), json_each(column1)`,
    );
    return { inserted: ids.length, ids };
  },
});

/** Of the rows' JSON in one parameter. D1 takes strings of up to 2 MB. */
const MAX_PART_BYTES = 1_000_000;

/**
 * Fills one part after another and keeps the order. Sizes of 600,000, 300,000 and 200,000 give two
 * parts: after the first two, 100,000 bytes are left, which is too little for the third. The texts
 * must not be empty, because only a size above 0 opens the first part. Commas and braces aren't
 * counted; the distance to the 2 MB leaves space for them.
 */
function splitBySize(texts: readonly string[]): string[][] {
  const parts: string[][] = [];
  let room = 0;
  for (const text of texts) {
    // Bytes, not characters: 'ü' takes two and '京' three.
    const size = Buffer.byteLength(text);
    if (size > room) {
      parts.push([]);
      // A text above the limit still gets a part. With 1,500,000 bytes the room falls to -500,000,
      // so the next text starts a new one.
      room = MAX_PART_BYTES;
    }
    parts.at(-1)?.push(text);
    room -= size;
  }
  return parts;
}

/** Callers can't write the platform's own fields. */
function withoutPlatformKeys(row: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> {
  // An undefined value counts as not given, as in JSON.stringify, so a patch with it leaves the
  // stored field alone.
  const isAllowed = (field: string) => row[field] !== undefined && !PLATFORM_ROW_KEYS.has(field);
  // Most rows need no copy, which would take longer than writing them as JSON.
  if (Object.keys(row).every(isAllowed)) return row;
  // fromEntries defines own properties, so a field named "__proto__" survives the copy.
  return Object.fromEntries(Object.entries(row).filter(([field]) => isAllowed(field)));
}

const auditUserId = ({ viewer }: OperationContext) => (viewer?.kind === 'user' ? viewer.id : undefined);

export const dbUpdate = defineOperation({
  description:
    "Update rows in a collection that match `where` (flat EXACT-equality filter — no substring/keyword matching — e.g. {_id: 'abc'}; include {_version: n} for optimistic concurrency) by merging in `patch`. Returns the number updated and, on a version mismatch, conflict: true.",
  paramsSchema: z.object({
    collection: CollectionName,
    where: AnyRecord.describe(
      "Equality filter — every key must match exactly. Use {_id: '...'} to target one row; add {_version: n} for optimistic concurrency.",
    ),
    patch: AnyRecord,
    allOwners: AllOwners,
  }),
  outputSchema: z.object({ updated: Count, conflict: z.boolean().optional() }),
  // An unknown collection is not created; the answer is 0 updated rows, without a conflict.
  async handler({ collection, where, patch, allOwners }, context) {
    const found = await findCollection(context, collection);
    const rowAccess = found && (await openCollection('update', found, context, allOwners));
    if (!rowAccess) return { updated: 0 };
    // Audit fields in a patch are dropped without an error, while an increment of one is refused.
    const fields = Object.entries(withoutPlatformKeys(patch));
    // Looks only at the names, so setting the assignee to its present value is refused too. Must
    // run before the write.
    rowAccess.assertAssigneeFieldUntouched(fields.map(([field]) => field));
    const updated = await writeRows(rowAccess, where, patchSql(fields), context);
    // The extra query runs only if nothing was updated and the filter names both a version and one
    // row. With the row at version 1, {_id, _version: 0} updates nothing but finds the row, so it
    // is a conflict; for an unknown _id it is not.
    const isConflict =
      updated === 0 &&
      Object.hasOwn(where, '_version') &&
      typeof where._id === 'string' &&
      (await rowExists(rowAccess, where._id));
    return isConflict ? { updated, conflict: true } : { updated };
  },
});

/** Updates the matching rows and stamps `_updatedBy`. An anonymous write removes the previous stamp. */
async function writeRows(rowAccess: RowAccess, where: Where, data: SQL, context: OperationContext): Promise<number> {
  // The stamp wraps the expression for the new data, so both are written by the same statement and
  // no other write can come between them.
  const user = auditUserId(context);
  const stamped =
    user === undefined ? sql`json_remove(${data}, '$._updatedBy')` : sql`json_set(${data}, '$._updatedBy', ${user})`;
  // The version rises by one in each matching row, even if the patch is empty, since a later
  // {_version: n} filter relies on it.
  const update = sql`UPDATE ${rowAccess.table} SET data = ${stamped}, updated_at = ${Date.now()}, version = version + 1`;
  return changeRows(rowAccess, where, update);
}

/** Runs an UPDATE or DELETE on the matching rows, and returns their number. */
async function changeRows(rowAccess: RowAccess, where: Where, change: SQL): Promise<number> {
  // `change` must end where a WHERE clause may follow. The clause also restricts the rows to those
  // that rowAccess covers, so `where: {}` means all rows within the caller's reach. Errors are not
  // caught as in orEmpty: a failed write must not look like one that matched nothing.
  return changedRows(await rowAccess.db.run(sql`${change}${whereSql(where, rowAccess)}`));
}

/**
 * Uses the same access as the update, so a row that the caller can't reach is reported as missing
 * and not as a conflict.
 */
async function rowExists(rowAccess: RowAccess, id: string): Promise<boolean> {
  const rows = await rowAccess.db.all(sql`SELECT id FROM ${rowAccess.table}${whereSql({ _id: id }, rowAccess)}`);
  return rows.length > 0;
}

export const dbIncrement = defineOperation({
  description:
    'Atomically add `by` (default 1) to a numeric `field` on rows matching `where` (flat EXACT-equality filter — no substring/keyword matching). Use for counters/tallies instead of query+update (which races). Returns the number updated.',
  paramsSchema: z.object({
    collection: CollectionName,
    where: AnyRecord,
    field: z.string().describe('Top-level numeric field to increment'),
    by: z.number().default(1),
  }),
  outputSchema: z.object({ updated: Count }),
  async handler({ collection, where, field, by }, context) {
    // Checked first, so the refusal doesn't depend on whether the collection exists.
    if (isRowAuditKey(field)) {
      const message = `'${field}' is a reserved audit field stamped by the platform — it cannot be incremented`;
      throw new ExpectedError(message, 'reserved_field');
    }
    const found = await findCollection(context, collection);
    // Takes no allOwners, so in a per-user collection it only reaches the caller's own rows.
    const rowAccess = found && (await openCollection('increment', found, context));
    if (!rowAccess) return { updated: 0 };
    rowAccess.assertAssigneeFieldUntouched([field]);
    // The database adds to the value stored at that moment, so 20 simultaneous calls take 1 to 21.
    // A missing field starts from zero.
    return { updated: await writeRows(rowAccess, where, sumSql(field, by), context) };
  },
});

export const dbDelete = defineOperation({
  description:
    "Delete rows in a collection that match `where` (flat EXACT-equality filter — no substring/keyword matching — e.g. {_id: 'abc'}; add {_version: n} for optimistic concurrency). Runs as ONE SQL statement however many rows match — pass `where: {}` to clear the whole collection in a single call. NEVER loop per-row deletes (each call is a full round trip). Returns the number deleted.",
  paramsSchema: z.object({ collection: CollectionName, where: AnyRecord, allOwners: AllOwners }),
  outputSchema: z.object({ deleted: Count }),
  async handler({ collection, where, allOwners }, context) {
    const found = await findCollection(context, collection);
    const rowAccess = found && (await openCollection('delete', found, context, allOwners));
    if (!rowAccess) return { deleted: 0 };
    return { deleted: await changeRows(rowAccess, where, sql`DELETE FROM ${rowAccess.table}`) };
  },
});

/**
 * SQLite would add the digits that a text starts with, such as the 1.2 of "1.200,50 €". Returns such a text in place of the
 * total, and also a text such as 1.250, which an import leaves as it is because it may be 1250. Texts without digits count
 * as missing.
 */
function totalSql(value: SQL, add: (numbers: SQL) => SQL): SQL {
  // Without the sign, '-12.300' is tested in the same way as '12.300'.
  const digits = sql`LTRIM(${value}, '-')`;
  // At most three digits, a dot and three digits, so 7 characters. '1.250' and '123.456' could be
  // thousands. '0.500' starts with a zero, '12.50' has two decimals and '1234.567' has 8
  // characters, so these are plain numbers.
  const isAmbiguous = sql`${digits} GLOB '[1-9]*.[0-9][0-9][0-9]' AND LENGTH(${digits}) <= 7`;
  // When comparing a text with a number, SQLite converts it only if all of it is one.
  const isNoNumber = sql`typeof(${value}) = 'text' AND (CAST(${value} AS NUMERIC) <> ${value} OR ${isAmbiguous})`;
  // MAX picks one such text as the example for the error message and gives NULL if there is none.
  // 'none' and the empty text contain no digit and don't get here.
  const unclear = sql`MAX(${value}) FILTER (WHERE ${isNoNumber} AND ${value} GLOB '*[0-9]*')`;
  // An unclear text wins over the total, and numberOf then refuses it. Otherwise texts that are no
  // numbers become NULL, which SUM and AVG skip: '12.50', 7.5 and 'none' add up to 20, with an
  // average of 10.
  return sql`COALESCE(${unclear}, ${add(sql`iif(${isNoNumber}, NULL, ${value})`)})`;
}

/**
 * Each entry returns the SQL for one `op`, so the keys must match the enum in the parameters of
 * dbAggregate.
 */
const OPERATORS = {
  count: () => sql`COUNT(*)`,
  // Sum as REAL: an integer SUM throws on overflow.
  sum: (value: SQL) => totalSql(value, numbers => sql`SUM(${numbers} * 1.0)`),
  // AVG already calculates in floating point and needs no factor.
  avg: (value: SQL) => totalSql(value, numbers => sql`AVG(${numbers})`),
  // SQLite sorts numbers before texts: MIN returns a text only if no row has a number, but MAX
  // returns one as soon as any row has it, and numberOf then refuses it.
  min: (value: SQL) => sql`MIN(${value})`,
  max: (value: SQL) => sql`MAX(${value})`,
};

const Value = z.number().nullable();

export const dbAggregate = defineOperation({
  description:
    'Aggregate over a collection (count/sum/avg/min/max), optionally filtered by `where` (flat EXACT-equality filter — no substring/keyword matching) and grouped by a field. Returns {value} or {groups:[{key,value}]}. Use instead of loading all rows to count/total client-side; `op:"count"` with no `where` is also the cheapest way to learn how big a collection is.',
  paramsSchema: z.object({
    collection: CollectionName,
    op: z.enum(['count', 'sum', 'avg', 'min', 'max']),
    field: z.string().optional().describe('Numeric field — required for sum/avg/min/max, ignored for count.'),
    where: AnyRecord.optional(),
    groupBy: z.string().optional().describe('Group rows by this field.'),
    allOwners: AllOwners,
  }),
  outputSchema: z.union([
    z.object({ value: Value }),
    z.object({ groups: z.array(z.object({ key: z.unknown(), value: Value })) }),
  ]),
  async handler({ collection, op, field = '', where = {}, groupBy, allOwners }, context) {
    const emptyValue = op === 'count' ? 0 : null;
    // Has the same shape as a real result: a count of nothing is 0, another operator gives null,
    // and grouping gives no groups.
    const emptyResult = groupBy === undefined ? { value: emptyValue } : { groups: [] };
    const found = await findCollection(context, collection);
    if (!found) return emptyResult;
    // Comes after the lookup, so a missing collection gives the empty result even without a field.
    if (op !== 'count' && !field) throw new ExpectedError(`aggregate '${op}' requires a field`, 'field_required');
    const rowAccess = await openCollection('aggregate', found, context, allOwners);
    if (!rowAccess || !isComparable(where)) return emptyResult;

    const { db } = rowAccess;
    const value = readableSql(OPERATORS[op](jsonExtractSql(field)));
    const rows = sql`FROM ${rowAccess.table}${whereSql(where, rowAccess)}`;
    if (groupBy === undefined) {
      // Without GROUP BY, SQLite returns one row even if nothing matches. `total` is therefore
      // only undefined when orEmpty has replaced a failed statement.
      const [total] = await orEmpty(() => db.all<{ value: unknown }>(sql`SELECT ${value} AS value ${rows}`));
      return { value: numberOf(total?.value ?? emptyValue, field) };
    }
    // Rows without the field have NULL as their key and form one group.
    const key = jsonExtractSql(groupBy);
    const groups = await orEmpty(() =>
      db.all<{ key: unknown; value: unknown }>(
        sql`SELECT ${readableSql(key)} AS key, ${value} AS value ${rows} GROUP BY ${key}`,
      ),
    );
    // A group without any number gets 0, while a total without groups stays null.
    return { groups: groups.map(group => ({ key: group.key, value: numberOf(group.value ?? 0, field) })) };
  },
});

/** A text is a value that the operator can't work with. */
function numberOf(value: unknown, field: string): number | null {
  if (value === null || typeof value === 'number') return value;
  // The cut after 40 units can split a surrogate pair, and toWellFormed replaces the half that is
  // left.
  const example = String(value).slice(0, 40).toWellFormed();
  throw new ExpectedError(`the field '${field}' is not a number in every row: '${example}'`, 'not_a_number');
}
