/*
 * Runs the SQL that the store builds against a real SQLite database, because quoting, index use
 * and migration only show there. One fixed collection id serves all tests, and each test creates
 * its table in a fresh database. The helpers insert rows with chosen JSON, select ids by a
 * condition and list the indexes.
 */
import { type SQL, sql } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { activeDb } from '#infra/db/db.ts';
import type { Db } from '#infra/db/handle.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import {
  assigneeMatchSql,
  collectionTable,
  dropCollectionTable,
  ensureCollectionTable,
  ensureCompositeIndex,
  ensureOwnerKeyColumn,
  jsonExtractSql,
  jsonPathSql,
  jsonTypeSql,
  viewerOwnerKey,
} from './store.ts';

const id = '0b9f7a52-6c1d-4e7f-9a3b-2f6d8c4e1a70';
const digits = '0b9f7a526c1d4e7f9a3b2f6d8c4e1a70';
const table = sql.raw(`c_${digits}`);

let data: ReturnType<typeof openPlatformData>;
let collections: Db;
beforeEach(() => {
  data = openPlatformData();
  collections = activeDb();
});
afterEach(() => data.close());

/**
 * The prefix leaves out the index SQLite itself makes for the text primary key, whose name starts
 * with sqlite_autoindex.
 */
const indexes = () =>
  data.sqlite
    .prepare(`SELECT name FROM sqlite_master WHERE type = 'index' AND name LIKE 'ix%' ORDER BY name`)
    .all()
    .map(row => row.name);

const insert = (rowId: string, fields: unknown) =>
  collections.run(
    sql`INSERT INTO ${table} (id, data, created_at, updated_at) VALUES (${rowId}, ${JSON.stringify(fields)}, 0, 0)`,
  );

const idsWhere = async (condition: SQL) =>
  (await collections.all<{ id: string }>(sql`SELECT id FROM ${table} WHERE ${condition} ORDER BY id`)).map(
    row => row.id,
  );

test('only a UUID names a table', () => {
  expect(collectionTable(id)).toBe(`c_${digits}`);
  expect(collectionTable(id.toUpperCase())).toBe(`c_${digits.toUpperCase()}`);
  // The pattern is anchored at both ends, so digits without hyphens, braces, trailing SQL and even
  // a final newline are refused.
  for (const other of [digits, `{${id}}`, `${id}; DROP TABLE apps`, `${id}\n`, ''])
    expect(() => collectionTable(other)).toThrow(`invalid collectionId for table name: ${other}`);
});

test('any field name can be queried, and none can inject SQL', async () => {
  await ensureCollectionTable(collections, id);
  // Only 'status' is plain enough to be inlined in the path; the others are quoted as JSON and
  // bound as parameters.
  const names = ['status', 'due date', 'a"b', 'a\\b', "a'b", 'a.b', '$', '[0]', '1st', 'é\n', '")) OR 1 --'];
  for (const name of names) {
    // The row's id is its field name, so a path that reached another field would return the wrong
    // ids.
    await insert(name, { [name]: 'x', users: ['u1'] });
    expect(await idsWhere(sql`${jsonExtractSql(name)} = 'x'`)).toEqual([name]);
    expect(await idsWhere(sql`${jsonTypeSql(name)} = 'text'`)).toEqual([name]);
    expect(await idsWhere(assigneeMatchSql(name, 'x'))).toEqual([name]);
    // The same path must also work for writing: json_set has to create exactly this key, not a
    // nested one such as a then b for 'a.b'.
    const written = await collections.get(sql`SELECT json_set('{}', ${jsonPathSql(name)}, 1) AS json`);
    expect(JSON.parse((written as { json: string }).json)).toEqual({ [name]: 1 });
  }
  // Every row lists u1 under users, so all match. The next check shows that list items are
  // compared whole, as 'u' finds nothing.
  expect(await idsWhere(assigneeMatchSql('users', 'u1'))).toHaveLength(names.length);
  expect(await idsWhere(assigneeMatchSql('users', 'u'))).toEqual([]);
});

test('queries use the indexes that were made for them', async () => {
  await ensureCollectionTable(collections, id);
  await ensureOwnerKeyColumn(collections, id);
  await ensureCompositeIndex(collections, id, ['status'], false);
  await ensureCompositeIndex(collections, id, ['status', 'due'], false);
  await ensureCompositeIndex(collections, id, ['a'], true);
  // An empty list and one with a name that isn't plain create no index, so neither adds to the
  // names below.
  for (const fields of [[], ['due date', 'status']]) {
    await ensureCompositeIndex(collections, id, fields, false);
    await ensureCompositeIndex(collections, id, fields, true);
  }
  // A single field without the owner gets a readable name, while the others get a hash of their
  // fields, with an 'o' before it if owner_key leads.
  const names = [`ix_${digits}_status`, `ixo_${digits}`, `ixq_${digits}_17d09a7d`, `ixq_${digits}_oe40c292c`];
  expect(indexes()).toEqual(names);
  const plan = async (rest: SQL) => {
    const steps = await collections.all<{ detail: string }>(sql`EXPLAIN QUERY PLAN SELECT * FROM ${table} ${rest}`);
    return steps.map(step => step.detail).join('; ');
  };
  const due = jsonExtractSql('due');
  // The pattern is anchored, so a separate sorting step would fail it: after the equality on
  // status, the index already yields rows in order of due.
  expect(await plan(sql`WHERE ${jsonExtractSql('status')} = ${'open'} ORDER BY ${due}`)).toMatch(
    new RegExp(`^SEARCH c_${digits} USING INDEX ixq_${digits}_17d09a7d \\(<expr>=\\?\\)$`),
  );
  expect(await plan(sql`WHERE owner_key = ${'u:1'} AND ${jsonExtractSql('a')} = ${1}`)).toContain(
    '(owner_key=? AND <expr>=?)',
  );
});

test('an old table gets the owner_key column exactly once', async () => {
  data.sqlite.exec(`CREATE TABLE c_${digits} (id TEXT PRIMARY KEY, data TEXT)`);
  const run = vi.spyOn(collections, 'run');
  const all = vi.spyOn(collections, 'all');
  await ensureOwnerKeyColumn(collections, id);
  expect(data.sqlite.prepare(`SELECT owner_key FROM c_${digits}`).all()).toEqual([]);
  // Once the column and index are known to exist, a second call must not touch the database, so
  // neither spy may count another call.
  const calls = [run, all].map(spy => spy.mock.calls.length);
  await ensureOwnerKeyColumn(collections, id);
  expect([run, all].map(spy => spy.mock.calls.length)).toEqual(calls);
  // Dropping twice is harmless. It also forgets that the collection was migrated; otherwise the
  // new table would never get its index.
  await dropCollectionTable(collections, id);
  await dropCollectionTable(collections, id);
  await ensureCollectionTable(collections, id);
  await ensureOwnerKeyColumn(collections, id);
  expect(indexes()).toEqual([`ixo_${digits}`]);
  // A race between two callers that both saw the old table: the second finds the column already added.
  all.mockResolvedValueOnce([]);
  // Neither dropping nor creating the table calls all, so the empty answer is kept for the column
  // check. ALTER TABLE then fails with a duplicate column, which is ignored, and the index is
  // still made.
  await dropCollectionTable(collections, id);
  await ensureCollectionTable(collections, id);
  await ensureOwnerKeyColumn(collections, id);
  expect(indexes()).toEqual([`ixo_${digits}`]);
});

// A user and a guest may have the same id, and the prefix keeps their rows apart.
test('the owner key tells users from guests', () => {
  expect([viewerOwnerKey({ kind: 'user', id: '1' }), viewerOwnerKey({ kind: 'guest', id: '1' })]).toEqual([
    'u:1',
    'g:1',
  ]);
});
