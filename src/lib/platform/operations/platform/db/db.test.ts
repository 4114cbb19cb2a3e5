/*
 * Runs each platform.db operation by its registered name through runOperation, then checks the
 * answer, the rows read back or the text in the SQLite table. A new data set with the user ada and
 * her app is opened before each test and closed after it; the helpers share it through `data`, so
 * they work only while a test runs. The context passed to a helper decides who is calling: ada by
 * default, a guest, or bob with access rules of his own. Unless a test names another collection,
 * all calls go to 'notes', which the first insert creates, or makeCollection where a test needs
 * special settings.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { installKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { db } from '#infra/db/db.ts';
import { collections } from '#infra/db/schema.ts';
import { ensureCollectionTable } from '#modules/apps/collections/store.ts';
import { type OperationContext, runOperation } from '#platform/operations/operation.ts';
import { PLATFORM_BY_NAME } from '#platform/operations/registry.ts';
import { openD1Database } from '#test/fakes/d1-database.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada'));
});
afterEach(() => data.close());

const asAda: Partial<OperationContext> = { viewer: { kind: 'user', id: 'ada' } };
const asGuest: Partial<OperationContext> = { viewer: { kind: 'guest', id: 'g' } };

/**
 * The spreads come last, so a test can replace the collection, the tenant or the app, and a
 * context of {} leaves out both viewer and access. An unknown name throws here instead of reaching
 * runOperation as undefined.
 */
function call(operation: string, params: object, context = asAda): Promise<unknown> {
  const record = PLATFORM_BY_NAME.get(`platform.db.${operation}`);
  if (!record) throw new Error(`no operation ${operation}`);
  return runOperation(record, { collection: 'notes', ...params }, { tenantId: 'ada', appId: 'app', ...context });
}
type Row = Record<string, unknown>;
const query = (params: object = {}, context = asAda) => call('query', params, context) as Promise<Row[]>;
/**
 * The ids come back in the order of the rows, which lets tests match them by position.
 */
const insert = async (rows: object[], context = asAda) =>
  ((await call('insert', { rows }, context)) as { ids: string[] }).ids;
const column = async (name: string, params: object) => (await query(params)).map(row => row[name]);
/**
 * The table has a generated name, so it is looked up by its prefix; before the collection exists
 * this is undefined. GLOB takes the underscore literally, while LIKE would treat it as a wildcard.
 */
const tableName = () =>
  data.sqlite.prepare("SELECT name FROM sqlite_master WHERE name GLOB 'c_*' AND type = 'table'").get()?.name;
/**
 * The raw JSON also shows the order of the keys, which toEqual on parsed rows would not notice.
 */
const storedText = () =>
  data.sqlite
    .prepare(`SELECT data FROM ${tableName()}`)
    .all()
    .map(row => row.data);

test('rows are returned flat, with platform fields that callers cannot forge', async () => {
  // Each of these values must be dropped without an error, on insert and on update alike.
  const forged = { _id: 'x', _version: 9, _owner: 'x', _createdBy: 'x', _updatedBy: 'x' };
  const ids = await insert([{ n: 1, ...forged }]);
  expect(await query()).toEqual([{ _id: ids[0], _version: 0, n: 1, _createdBy: 'ada', _updatedBy: 'ada' }]);
  // A guest has no user id to stamp, so _updatedBy disappears while _createdBy stays. The version
  // goes from 0 to 1.
  await call('update', { where: {}, patch: { ...forged, n: 2 } }, asGuest);
  expect(await query()).toEqual([{ _id: ids[0], _version: 1, n: 2, _createdBy: 'ada' }]);

  // Rows that were read can be inserted again as they are: their _id is ignored and the copy gets
  // a new one, so deleting the copy leaves the original.
  const copies = await insert(await query(), asGuest);
  expect(await call('delete', { where: { _id: copies[0] } })).toEqual({ deleted: 1 });
  expect(await column('_id', {})).toEqual(ids);
});

test('a row may have any field', async () => {
  // JSON.parse makes "__proto__" an ordinary own key; an object literal would set the prototype
  // instead.
  const row = JSON.parse('{"__proto__":{"a":1},"constructor":2,"":3}');
  await insert([row], asGuest);
  const [stored] = await query();
  expect(Object.entries(stored ?? {})).toEqual(expect.arrayContaining(Object.entries(row)));
  // The stored value is {"a":1}, not 1, so the filter matches nothing. It must not be lost either,
  // because an empty filter would delete the row.
  expect(await call('delete', { where: JSON.parse('{"__proto__":1}') })).toEqual({ deleted: 0 });
});

test('a filter is exact, also about types and missing values', async () => {
  const rows = [
    { a: 5 },
    { a: '5' },
    { a: true },
    { a: false },
    { a: null },
    { b: 1 },
    { 'due "date"': 1 },
    { 'x.y': 1 },
  ];
  // k is the position of the row, 0 to 7, and names the rows that a filter finds.
  await insert(rows.map((row, k) => ({ k, ...row })));
  const found = (where: object) => column('k', { where });
  expect(await found({ a: 5 })).toEqual([0]);
  expect(await found({ a: '5' })).toEqual([1]);
  expect(await found({ a: true })).toEqual([2]);
  expect(await found({ a: false })).toEqual([3]);
  // Rows 5 to 7 have no field a, and a filter for null must not find them: a missing value differs
  // from a stored null.
  expect(await found({ a: null })).toEqual([4]);
  expect(await found({ 'due "date"': 1 })).toEqual([6]);
  // A dot belongs to the name and does not lead into a nested object. Both conditions must hold.
  expect(await found({ 'x.y': 1, k: 7 })).toEqual([7]);
  expect(await found({ _createdAt: 0 })).toEqual([]);
  expect(await found({ _version: 0, _createdBy: 'ada' })).toHaveLength(8);
  // Objects and arrays can't be compared. A read answers as if nothing matched, but a write is
  // refused with the name of the field, even if another key such as k: 0 would match a row.
  for (const a of [{}, [5]]) {
    expect(await found({ a })).toEqual([]);
    expect(await call('aggregate', { op: 'count', where: { a } })).toEqual({ value: 0 });
    await expect(call('delete', { where: { a, k: 0 } })).rejects.toThrow('where.a');
    await expect(call('update', { where: { a }, patch: {} })).rejects.toMatchObject({ code: 'invalid_params' });
  }
});

test('integers beyond the safe range can be filtered, compared and grouped', async () => {
  // This is above 2 ** 53 - 1. The JSON text says 1234567890123456800, which SQLite reads as an
  // integer, but the JavaScript number behind it is exactly 1234567890123456768, so a plain
  // comparison of the two would find nothing.
  const id = 1234567890123456800;
  await insert([{ id }, { id: 5 }]);
  expect(await column('id', { where: { id } })).toEqual([id]);
  expect(await call('aggregate', { op: 'max', field: 'id' })).toEqual({ value: id });
  expect(await call('aggregate', { op: 'min', field: 'id', groupBy: 'id' })).toEqual({
    groups: [
      { key: 5, value: 5 },
      { key: id, value: id },
    ],
  });
  expect(await call('delete', { where: { id } })).toEqual({ deleted: 1 });
});

test('a query sorts, pages and projects', async () => {
  await insert([{ n: 2, g: 'a' }, { n: 10, g: 'b' }, { n: 1, g: 'a' }, { g: 'c' }]);
  const by = (field: string, dir?: string) => ({ orderBy: [{ field, dir }] });
  // A missing value sorts before the numbers, and after them when descending. 2 before 10 shows
  // that numbers are not sorted as texts.
  expect(await column('n', by('n'))).toEqual([undefined, 1, 2, 10]);
  // The first key puts both rows of group 'a' in front, and the second orders them as 2, 1 before
  // the limit cuts the rest.
  expect(await column('n', { orderBy: [{ field: 'g' }, { field: 'n', dir: 'desc' }], limit: 2 })).toEqual([2, 1]);
  expect(await column('n', { ...by('n', 'desc'), offset: 1 })).toEqual([2, 1, undefined]);
  // Fields that the row lacks are left out, and 'toString' must not be picked up from the object's
  // prototype. _id and _version come without being selected.
  const [row] = await query({ where: { n: 2 }, select: ['g', 'missing', 'toString'] });
  expect(row).toEqual({ _id: expect.any(String), _version: 0, g: 'a' });
  // Even an empty patch counts as a write: this row moves to version 1 and then sorts before the
  // others, which are still at 0.
  await call('update', { where: { n: 2 }, patch: {} });
  expect(await column('n', { ...by('_version', 'desc'), limit: 1 })).toEqual([2]);
});

test('an update merges fields, bumps the version and distinguishes a conflict from a missing row', async () => {
  const [id] = await insert([{ n: 1, keep: true }, { n: 1 }]);
  const patch = { n: 7, half: 0.5, list: [1, { a: null }], none: null, yes: true, 'a b': 'c' };
  expect(await call('update', { where: { _id: id, _version: 0 }, patch })).toEqual({ updated: 1 });
  // Existing keys keep their place and new ones are appended, so n stays first and half follows
  // the audit fields. Nested values must be stored as JSON, not as a quoted text.
  expect(storedText()[0]).toBe(
    '{"n":7,"keep":true,"_createdBy":"ada","_updatedBy":"ada","half":0.5,"list":[1,{"a":null}],"none":null,"yes":true,"a b":"c"}',
  );
  // The update above raised the version to 1, so 0 is now out of date.
  const late = { where: { _id: id, _version: 0 }, patch: {} };
  expect(await call('update', late)).toEqual({ updated: 0, conflict: true });
  // Here the version is right, but n is 7 and not 8. The answer is still a conflict, because the
  // row with this _id exists and nothing was updated.
  expect(await call('update', { ...late, where: { _id: id, _version: 1, n: 8 } })).toMatchObject({ conflict: true });
  expect(await call('update', { ...late, where: { _id: 'gone', _version: 0 } })).toEqual({ updated: 0 });
  expect(await call('update', { where: {}, patch: { n: 0 } })).toEqual({ updated: 2 });
});

test('many rows and wide updates fit into the limits of a cloud database', async () => {
  // This is a database of its own, so the user and the app from beforeEach have to be added again.
  installKivoCloudflareEnv({ DB: openD1Database() });
  // Registered before anything can fail, so that later tests don't run in the cloud environment.
  onTestFinished(() => installKivoCloudflareEnv(undefined));
  await addApp('app', await addUser('ada'));
  // The title has 20 characters but 26 bytes in UTF-8, so a size measured in characters would come
  // out too small.
  const rows = Array.from({ length: 9000 }, (_, n) => ({ n, title: 'Ein Schlüssel für 京都' }));
  // The long row exceeds the size of one part, 1,000,000 bytes, and must travel in a part of its
  // own.
  const ids = await insert([...rows, { n: 9000, long: 'x'.repeat(1_500_000) }]);
  // Sorted by n, the ids must equal the returned ones, which proves that each id belongs to its
  // row across all parts. 10,000 is the highest limit a query accepts.
  expect(await column('_id', { orderBy: [{ field: 'n' }], select: ['n'], limit: 10_000 })).toEqual(ids);
  expect(ids).toHaveLength(9001);
  // The last one is longer than a row may be.
  await expect(insert([...rows, { long: 'x'.repeat(2_000_000) }])).rejects.toThrow();
  // None of the 9000 rows that came before the overlong one was kept.
  expect(await call('aggregate', { op: 'count' })).toEqual({ value: 9001 });

  // Set one by one, 50 fields would take 100 path and value arguments. Every second name has a
  // space, so plain and unusual names are mixed in one patch.
  const patch = Object.fromEntries(Array.from({ length: 50 }, (_, k) => [k % 2 ? `field ${k}` : `field${k}`, k]));
  expect(await call('update', { where: { n: 5 }, patch })).toEqual({ updated: 1 });
  expect(await query({ where: { n: 5 } })).toMatchObject([{ ...rows[5], ...patch }]);
});

test('an increment starts from zero and is atomic', async () => {
  await insert([{ n: 1 }]);
  // All 20 calls add 1 to the same row. 1 + 20 = 21 only comes out if no call overwrites the
  // result of another.
  await Promise.all(Array.from({ length: 20 }, () => call('increment', { where: {}, field: 'n' })));
  await call('increment', { where: {}, field: 'm', by: -0.5 });
  expect(storedText()).toEqual(['{"n":21,"_createdBy":"ada","_updatedBy":"ada","m":-0.5}']);
  await expect(call('increment', { where: {}, field: '_createdBy' })).rejects.toMatchObject({ code: 'reserved_field' });
});

test('an aggregate returns one value, or one per group', async () => {
  // There is no collection yet, so the answer is the empty one, although a sum without a field is
  // otherwise refused.
  expect(await call('aggregate', { op: 'sum' })).toEqual({ value: null });
  await insert([{ n: 1, done: true }, { n: 4, done: true }, { done: false }, { n: 'x' }]);
  const total = (params: object) => call('aggregate', params);
  expect(await total({ op: 'count' })).toEqual({ value: 4 });
  expect(await total({ op: 'avg', field: 'n', where: { done: true } })).toEqual({ value: 2.5 });
  expect(await total({ op: 'sum', field: 'none' })).toEqual({ value: null });
  // Together these are 2 ** 63, one more than the largest 64-bit integer, where an integer SUM in
  // SQLite fails.
  await insert([{ at: 2 ** 62 }, { at: 2 ** 62 }]);
  expect(await total({ op: 'sum', field: 'at' })).toEqual({ value: 2 ** 63 });
  await call('delete', { where: { at: 2 ** 62 } });
  // Booleans come back as the keys 0 and 1, and rows without the field form the group null. That
  // group holds only the text 'x', which has no digits and counts as missing, so its total is 0
  // and not null.
  expect(await total({ op: 'sum', field: 'n', groupBy: 'done' })).toEqual({
    groups: [
      { key: null, value: 0 },
      { key: 0, value: 0 },
      { key: 1, value: 5 },
    ],
  });
  await expect(total({ op: 'min' })).rejects.toThrow("aggregate 'min' requires a field");
  // SQLite sorts texts after numbers, so the maximum is 'x', with and without groups, and must be
  // refused.
  for (const groupBy of [undefined, 'done']) {
    const refusal = { code: 'not_a_number', message: expect.stringContaining("'n' is not a number") };
    await expect(total({ op: 'max', field: 'n', groupBy })).rejects.toMatchObject(refusal);
  }
});

test('texts with digits are only added if they are numbers, and others are missing', async () => {
  // Four of these count: 12.5 + 7.5 - 2 + 0.5 = 18.5, and 18.5 / 4 = 4.625. 'none' and the empty
  // text are neither added nor counted in the average.
  await insert([{ n: '12.50' }, { n: 7.5 }, { n: 'none' }, { n: '' }, { n: '-2' }, { n: '0.500' }]);
  expect(await call('aggregate', { op: 'sum', field: 'n' })).toEqual({ value: 18.5 });
  expect(await call('aggregate', { op: 'avg', field: 'n' })).toEqual({ value: 4.625 });
  // Each begins with digits that a plain SUM would add, such as 88 or 2026. '-12.300' is a
  // complete number, but its dot could also separate thousands.
  for (const n of ['1.200,50 €', '88,10', '-12.300', '2 km', '2026-12-21']) {
    const [id] = await insert([{ n }]);
    for (const params of [{ op: 'sum' }, { op: 'avg' }, { op: 'sum', groupBy: 'n' }]) {
      const refusal = { code: 'not_a_number', message: expect.stringContaining(`'${n}'`) };
      await expect(call('aggregate', { field: 'n', ...params })).rejects.toMatchObject(refusal);
    }
    // Removed so that the next round can only fail because of its own text.
    await call('delete', { where: { _id: id } });
  }
});

test('a missing collection is empty, and concurrent first inserts create it once', async () => {
  expect(await query()).toEqual([]);
  expect(await call('update', { where: {}, patch: {} })).toEqual({ updated: 0 });
  expect(await call('delete', { where: {} })).toEqual({ deleted: 0 });
  // None of the three finds the collection at first, so they compete to create it. All rows must
  // arrive, and only one collection may be registered.
  await Promise.all([insert([{ n: 1 }]), insert([{ n: 2 }]), insert([{ n: 3 }])]);
  expect(await column('n', { orderBy: [{ field: 'n' }] })).toEqual([1, 2, 3]);
  expect(await db.select().from(collections)).toHaveLength(1);
});

test('an insert is all or nothing', async () => {
  // Keeps the expected error out of the test output; `using` restores the console when the test
  // ends.
  using _ = vi.spyOn(console, 'error').mockReturnValue();
  await insert([{ n: 0 }]);
  // JSON.stringify can write 2000 nested arrays, but SQLite's JSON parser gives up earlier. The
  // statement therefore fails in the database, after the harmless first row was already part of
  // it.
  let deep: unknown = 1;
  for (let level = 0; level < 2000; level++) deep = [deep];
  await expect(insert([{ n: 1 }, { deep }])).rejects.toThrow();
  expect(await column('n', {})).toEqual([0]);
});

test('a missing table reads as empty, but a database error throws', async () => {
  await insert([{ n: 1 }]);
  const table = tableName();
  // The collection stays registered, so the query gets as far as the SELECT and fails there.
  data.sqlite.exec(`DROP TABLE ${table}`);
  expect(await query()).toEqual([]);
  // The view has the columns a query selects, so the statement is valid, but a value of 2 ** 31
  // bytes is more than SQLite can hold. This error must reach the caller instead of turning into
  // an empty result.
  data.sqlite.exec(`CREATE VIEW ${table} AS SELECT 1 AS id, 1 AS version, zeroblob(1 << 31) AS data`);
  await expect(query()).rejects.toMatchObject({ code: 'too_much_data' });
  await expect(call('aggregate', { op: 'max', field: 'n' })).rejects.toMatchObject({ code: 'too_much_data' });
});

const roles = ['editor', 'manager'];
type Rules = Record<string, unknown>;
/**
 * Without rules the policy doesn't mention the collection at all, which differs from an empty set
 * of rules. `more` replaces the defaults for roles, ownership and the like.
 */
const access = (rules: Rules | undefined, more: object = {}) => ({
  policy: {
    v: 1,
    roles,
    defaultRoles: [],
    collections: rules ? { notes: rules } : {},
    operations: {},
    pages: {},
  },
  roles: [],
  isOwner: false,
  signedIn: true,
  ...more,
});
const bob = (rules: Rules | undefined, more?: object) =>
  ({ viewer: { kind: 'user', id: 'bob' }, access: access(rules, more) }) as Partial<OperationContext>;

/**
 * Registers the collection with its settings and then creates its table. Call it before the first
 * insert, which would otherwise create 'notes' itself. `values` must not contain an id, because
 * the table is made for row.id.
 */
async function makeCollection(values: Partial<typeof collections.$inferInsert>) {
  const row = { id: randomUUID(), ownerId: 'ada', appId: 'app', name: 'notes', schemaJson: {}, createdAt: new Date() };
  await db.insert(collections).values({ ...row, ...values });
  await ensureCollectionTable(db, row.id);
}

const ownerOnly = `collection 'notes' is owner-write-only (writes:"owner"): only the app author or a scheduled task may write it`;

// The columns are the collection's writes setting, its rules, what distinguishes the caller, the
// operation and the expected refusal, where null means allowed. A rule for 'create' takes the
// place of the owner-only setting: an editor may insert, and others are told about the roles.
test.each<[string, Rules | undefined, object, string, string | null]>([
  ['owner', undefined, {}, 'query', null],
  ['owner', undefined, {}, 'insert', ownerOnly],
  ['owner', undefined, { isOwner: true }, 'insert', null],
  ['owner', undefined, { elevated: true }, 'insert', null],
  ['owner', undefined, { bypass: true }, 'delete', null],
  ['owner', { create: ['editor'] }, { roles: ['editor'] }, 'insert', null],
  ['owner', { create: ['editor'] }, {}, 'insert', "'create' on collection 'notes' is limited to roles: editor"],
  ['all', undefined, {}, 'delete', null],
  ['all', { delete: 'owner' }, {}, 'delete', "'delete' on collection 'notes' is limited to the app author"],
  ['all', { read: ['manager'] }, {}, 'aggregate', "'read' on collection 'notes' is limited to roles: manager"],
])('writes by %s, rules %j, caller %j: %s', async (writes, rules, caller, operation, refusal) => {
  await makeCollection({ writes: writes as 'all' | 'owner' });
  // One set of parameters serves all operations in the table; each uses those it knows.
  const params = { rows: [{}], where: {}, op: 'count' };
  const result = call(operation, params, bob(rules, caller));
  if (refusal === null) await result;
  else await expect(result).rejects.toThrow(refusal);
});

test('an assignee can access their rows but not change the assignment', async () => {
  await insert([
    { n: 1, by: 'bob' },
    { n: 2, by: ['eve', 'bob'] },
    { n: 3, by: 'eve' },
  ]);
  // Bob lacks the manager role, so whatever he may do here comes from the assignment alone: rows 1
  // and 2, with the sum 3.
  const caller = bob({ read: ['manager'], update: ['manager'], delete: ['manager'], assignee: 'by' });
  expect((await query({}, caller)).map(row => row.n)).toEqual([1, 2]);
  expect(await call('aggregate', { op: 'sum', field: 'n' }, caller)).toEqual({ value: 3 });
  expect(await call('update', { where: {}, patch: { x: 1 } }, caller)).toEqual({ updated: 2 });
  const [theirs] = await query({ where: { n: 3 } });
  // For someone who can see this row, the wrong version would be a conflict. Bob gets the same
  // answer as for a missing row and doesn't learn that it exists.
  const late = { where: { _id: theirs?._id, _version: 5 }, patch: {} };
  expect(await call('update', late, caller)).toEqual({ updated: 0 });
  const locked = { code: 'assignee_field_locked' };
  // Refused because of the field's name, even though 'bob' is already the value in the first row.
  await expect(call('update', { where: {}, patch: { by: 'bob' } }, caller)).rejects.toMatchObject(locked);
  await expect(call('increment', { where: {}, field: 'by' }, caller)).rejects.toMatchObject(locked);
  const denied = { code: 'collection_access_denied' };
  // The assignment opens reading and updating, but deleting still needs the role.
  await expect(call('delete', { where: { n: 1 } }, caller)).rejects.toMatchObject(denied);
  // The later spread replaces the viewer, and a guest can't be an assignee.
  await expect(query({}, { ...caller, ...asGuest })).rejects.toMatchObject(denied);
});

test('a per-user collection shows viewers their own rows, and all rows only with allOwners', async () => {
  // Owner-only writes don't keep bob and the guest from adding rows of their own here.
  await makeCollection({ scope: 'user', writes: 'owner' });
  await insert([{ n: 1 }]);
  await insert([{ n: 2 }], bob(undefined));
  await insert([{ n: 3 }], asGuest);
  expect(await column('n', {})).toEqual([1]);
  // Ada is the author of the app, but without allOwners she can't reach bob's row either.
  expect(await call('delete', { where: { n: 2 } })).toEqual({ deleted: 0 });

  const all = { allOwners: true };
  const manager = bob({ allOwners: ['manager'] }, { roles: ['manager'] });
  expect((await query(all, manager)).map(({ n, _owner }) => [n, _owner])).toEqual([
    [1, 'ada'],
    [2, 'bob'],
    [3, null],
  ]);
  expect(await call('update', { ...all, where: {}, patch: {} }, manager)).toEqual({ updated: 3 });
  const refused = (context: Partial<OperationContext>, code: string) =>
    expect(query(all, context)).rejects.toMatchObject({ code });
  // The two refusals differ: here the rule exists and bob lacks its role, while below no rule
  // exists, and even an elevated call can't replace it.
  await refused(bob({ allOwners: ['manager'] }), 'collection_access_denied');
  await refused(bob(undefined, { elevated: true }), 'all_owners_not_declared');

  // No viewer means no rows of one's own: plain reads come back empty, while writes and allOwners
  // are refused.
  const scheduled = { scheduled: true };
  expect(await query({}, scheduled)).toEqual([]);
  expect(await call('aggregate', { op: 'count', groupBy: 'n' }, scheduled)).toEqual({ groups: [] });
  await refused(scheduled, 'all_owners_requires_viewer');
  for (const [operation, params] of [
    ['insert', { rows: [{}] }],
    ['update', { where: {}, patch: {} }],
    ['increment', { where: {}, field: 'n' }],
    ['delete', { where: {} }],
  ] as const)
    await expect(call(operation, params, scheduled)).rejects.toMatchObject({ code: 'per_user_requires_viewer' });
});

test("a call without access uses the published version's rules; an unpublished app is open", async () => {
  await insert([{ n: 1 }]);
  expect(await query({}, {})).toHaveLength(1);
  // Rules in the context decide when they are given, even though the app is unpublished.
  await expect(query({}, bob({ read: 'owner' }))).rejects.toMatchObject({ code: 'collection_access_denied' });
});

test('queries create their index once', async () => {
  await insert([{ a: 1, b: 2 }]);
  // The index takes the filter fields in alphabetical order, so {b, a} and {a, b} can share one,
  // and then the sort fields not yet in it. _createdBy and 'x y' are left out.
  await query({ where: { b: 2, a: 1, _createdBy: 'ada', 'x y': 1 }, orderBy: [{ field: 'c' }, { field: 'a' }] });
  // Gets an index of its own, although the first one also starts with a.
  await query({ where: { a: 1 } });
  const indexes = data.sqlite.prepare("SELECT sql FROM sqlite_master WHERE name LIKE 'ix%'").all();
  expect(indexes.map(({ sql }) => /\((json.*)\)$/.exec(String(sql))?.[1])).toEqual([
    "json_extract(data, '$.a'), json_extract(data, '$.b'), json_extract(data, '$.c')",
    "json_extract(data, '$.a')",
  ]);
});

test('long field names get no index, a collection at most 32, and the queries run either way', async () => {
  // 42 fields: the first, with 65 characters, is too long for an index and 64 is just allowed. The
  // 32 places therefore go to that one and f0 to f30, which is slice(1, 33).
  const fields = ['x'.repeat(65), 'x'.repeat(64), ...Array.from({ length: 40 }, (_, n) => `f${n}`)];
  // The empty second row shows that the filters still work without an index: each must find one
  // row of two.
  await insert([Object.fromEntries(fields.map(field => [field, 1])), {}]);
  const found = await Promise.all(fields.map(field => query({ where: { [field]: 1 } })));
  expect(found.map(rows => rows.length)).toEqual(fields.map(() => 1));
  const indexes = data.sqlite.prepare("SELECT sql FROM sqlite_master WHERE name LIKE 'ix%'").all();
  expect(indexes.map(({ sql }) => /'\$\.(\w+)'/.exec(String(sql))?.[1])).toEqual(fields.slice(1, 33));
});

test('a result that would fill the memory is refused, but such rows can be counted, read in part and removed', async () => {
  await insert(Array.from({ length: 7 }, (_, n) => ({ n })));
  // Seven rows of 10,000,000 characters make 70 million, over the limit of 67,108,864; six would
  // still fit.
  data.sqlite.exec(`UPDATE ${tableName()} SET data = json_set(data, '$.text', printf('%.*c', 10000000, 'x'))`);
  const refusal = { code: 'too_much_data', message: expect.stringContaining('fewer rows') };
  await expect(query()).rejects.toMatchObject(refusal);
  expect(await call('aggregate', { op: 'count' })).toEqual({ value: 7 });
  // With `select`, only what remains of a row counts towards the limit, so even all seven rows can
  // be read this way.
  expect(await column('n', { select: ['n'], where: { n: 6 } })).toEqual([6]);
  expect(await column('n', { select: ['n'] })).toHaveLength(7);
  // Would fail while a read is unfinished.
  data.sqlite.exec(`DROP TABLE ${tableName()}`);
});
