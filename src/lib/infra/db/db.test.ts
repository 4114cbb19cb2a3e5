/*
 * Exercises the `db` handle against SQLite databases: which database it resolves to, how writes
 * are flushed, queued, batched and retried, and how the local schema is created.
 * `openPlatformData` opens the local database that `db` falls back to, while `openD1Database`
 * fakes the cloud one and can be given errors to fail with. Where a test needs a competing
 * program, it opens a second connection to the same file, in a worker if both sides have to run at
 * once. The tests share `data`, which is closed after each of them.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import { eq, sql } from 'drizzle-orm';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { openD1Database } from '#test/fakes/d1-database.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { installKivoCloudflareEnv } from '../cloud-env.ts';
import { collectMessage } from '../errors.ts';
import { getRequestContext, runWithRequestContext } from '../request-context.ts';
import { createD1Db } from './d1.ts';
import { atomicWrite, db, writeUnflushed } from './db.ts';
import { clearOldSessionLogs, ensureLocalPlatformSchema } from './local-schema.ts';
import { createLocalSqliteDb } from './local-sqlite.ts';
import {
  appMembers,
  apps,
  appVersions,
  envSpecs,
  llmProxyAnomalies,
  sessions,
  systemSettings,
  users,
} from './schema.ts';
import { asDatabaseError } from './statement-errors.ts';
import { withD1Retry } from './transient.ts';

let data: ReturnType<typeof openPlatformData> | undefined;
afterEach(() => {
  data?.close();
  // A test that closes its database itself also clears `data`, so that it isn't closed twice.
  data = undefined;
  installKivoCloudflareEnv(undefined);
});

/**
 * The milliseconds matter: a column that kept only whole seconds would fail the round trip.
 */
const at = new Date('2026-01-02T03:04:05.678Z');

// The request's handle wins over the cloud binding, which wins over the local database. Each `put`
// writes its key to whichever is active, so the keys read back tell which database answered.
test('db resolves to the active database on every use', async () => {
  const none = 'Cloudflare D1 binding DB is required; no local DB runtime is installed.';
  expect(() => db.select()).toThrow(none);
  data = openPlatformData();
  const cloud = openD1Database();
  const request = createD1Db(openD1Database());
  const put = (key: string) => db.insert(systemSettings).values({ key, value: key, updatedAt: at });
  const keys = async () => (await db.select({ key: systemSettings.key }).from(systemSettings)).map(row => row.key);
  await put('local');
  installKivoCloudflareEnv({ DB: cloud });
  await put('cloud');
  await runWithRequestContext({ db: request }, async () => {
    await put('request');
    expect(await keys()).toEqual(['request']);
    expect(getRequestContext()?.db).toBe(request);
  });
  expect(await keys()).toEqual(['cloud']);
  // A value that isn't a usable binding is passed over, and the local database answers again.
  installKivoCloudflareEnv({ DB: 'not a binding' });
  expect(await keys()).toEqual(['local']);
  data.close();
  data = undefined;
  installKivoCloudflareEnv(undefined);
  expect(() => db.select()).toThrow(none);
});

test('column values round-trip through a local and a cloud database', async () => {
  data = openPlatformData();
  for (const handle of [db, createD1Db(openD1Database())]) {
    await handle.insert(users).values({ id: 'u', email: 'u@example.org', createdAt: at, emailVerifiedAt: null });
    const made = { createdAt: at, updatedAt: at };
    await handle
      .insert(apps)
      .values({ id: 'a', ownerId: 'u', slug: 's', name: 'n', spec: { list: [1, null] }, isOpenSource: true, ...made });
    // `creatorPaysCredits` wasn't given above, so its false comes from the column's default.
    const [row] = await handle.select().from(apps).where(eq(apps.id, 'a'));
    expect(row).toMatchObject({
      spec: { list: [1, null] },
      isOpenSource: true,
      creatorPaysCredits: false,
      createdAt: at,
      publishedAt: null,
    });
    expect(await handle.query.apps.findFirst({ where: eq(apps.id, 'a') })).toEqual(row);
    expect(await handle.query.apps.findFirst({ where: eq(apps.id, 'b') })).toBeUndefined();
    // Raw SQL bypasses the column mapping and shows what is stored: milliseconds as a number, not
    // a `Date`.
    expect(await handle.get(sql`select created_at as at from apps`)).toEqual({ at: at.getTime() });
    const changed = await handle.update(apps).set({ name: 'm' }).returning({ name: apps.name });
    expect(changed).toEqual([{ name: 'm' }]);
  }
});

test('only writeUnflushed skips fsync', async () => {
  data = openPlatformData();
  const level = () => Object.values(data?.sqlite.prepare('PRAGMA synchronous').get() ?? {});
  const levels: unknown[] = [];
  await writeUnflushed({ run: () => levels.push(...level()) });
  const failing = { run: () => Promise.reject(new Error('lost')) };
  const broken = () => {
    throw new Error('full');
  };
  await expect(writeUnflushed({ run: broken })).rejects.toThrow('full');
  // The 1 (NORMAL) was read while the write ran, the 2 (FULL) after the write that threw. The
  // level must be restored on failure, too, or later writes would silently go without their fsync.
  expect([...levels, ...level()]).toEqual([1, 2]);
  await runWithRequestContext({ db: createD1Db(openD1Database()) }, async () => {
    await expect(writeUnflushed(failing)).rejects.toThrow('lost');
  });
});

test('deleted text is no longer in the file', () => {
  const path = join(tmpdir(), `kivo-deleted-${process.pid}.db`);
  onTestFinished(() => rmSync(path));
  const { sqlite, close } = createLocalSqliteDb(path);
  // The blob's 10000 hex digits become 5000 copies of the word, 30000 characters. That is more
  // than one page of default size holds, so the delete has to clear overflow pages as well.
  sqlite.exec("CREATE TABLE note AS SELECT replace(hex(zeroblob(5000)), '00', 'secret') AS text; DELETE FROM note");
  // Closing the last connection moves the log's content into the main file, which is the one
  // searched below.
  close();
  expect(readFileSync(path, 'latin1')).not.toContain('secret');
});

test('while another process writes, reads go on and writes wait in order', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-db-'));
  const path = join(folder, 'data.db');
  data = openPlatformData(path);
  const other = new DatabaseSync(path);
  // `IMMEDIATE` takes the write lock at once, not at the first write.
  other.exec('BEGIN IMMEDIATE');
  const user = (id: string) => db.insert(users).values({ id, email: id, createdAt: at });
  // `rowid` grows with each insert here, so this lists the ids in the order in which they were
  // written.
  const names = async () =>
    (await db.all<{ id: string }>(sql`SELECT id FROM users ORDER BY rowid`)).map(({ id }) => id);
  // This resolves although the lock is held and the row isn't visible yet. The write keeps its
  // place in the queue, so `log` comes first in the end.
  await writeUnflushed(user('log'));
  // Neither write is awaited here, since the lock is released further down by this same thread.
  // `.all()` starts the query now, whereas a bare builder would start only when awaited.
  const writes = [atomicWrite(() => [user('a'), user('b')]), user('c').returning({ id: users.id }).all()] as const;
  expect(await names()).toEqual([]);
  other.exec('COMMIT');
  // The lock is free, but the others were first.
  const last = user('d').run();
  expect(await Promise.all(writes)).toEqual([[1, 1], [{ id: 'c' }]]);
  await last;
  expect(await names()).toEqual(['log', 'a', 'b', 'c', 'd']);
  other.close();
  rmSync(folder, { recursive: true });
});

test('reads wait, too, if another process locks the whole database', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-db-'));
  data = openPlatformData(join(folder, 'data.db'));
  // Only without a WAL does a transaction keep others from reading.
  data.sqlite.exec('PRAGMA journal_mode = DELETE');
  const other = new DatabaseSync(join(folder, 'data.db'));
  other.exec('BEGIN EXCLUSIVE');
  // `execute` starts the read while the lock is held. The read must wait without blocking the
  // thread, because the `COMMIT` comes from the next line.
  const read = db.select().from(users).execute();
  other.exec('COMMIT');
  expect(await read).toEqual([]);
  other.close();
  rmSync(folder, { recursive: true });
});

test('the host writes its own changes back into the file, but not the large one of another process', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-db-'));
  data = openPlatformData(join(folder, 'data.db'));
  const { sqlite } = data;
  // Counts the pages in the log that aren't in the main file yet. `NOOP` reports the numbers
  // without writing anything back.
  const pagesInLog = () => {
    const { log, checkpointed } = sqlite.prepare('PRAGMA wal_checkpoint(NOOP)').get() ?? {};
    return Number(log) - Number(checkpointed);
  };
  const other = new DatabaseSync(join(folder, 'data.db'));
  // With its automatic checkpoint off, the other connection leaves its change in the log: 30000000
  // bytes are about 7300 pages of 4096 bytes.
  other.exec('PRAGMA wal_autocheckpoint = 0; CREATE TABLE other AS SELECT zeroblob(30000000)');
  await addUser('ada');
  expect(pagesInLog()).toBeGreaterThan(7000);
  // This change is large itself. Writing it back empties the whole log, including the pages that
  // the small insert before had left there.
  await addUser('bob', { displayName: 'x'.repeat(5_000_000) });
  expect(pagesInLog()).toBe(0);
  other.close();
  rmSync(folder, { recursive: true });
});

test('a batch is atomic', async () => {
  data = openPlatformData();
  const user = (id: string) => db.insert(users).values({ id, email: id, createdAt: at });
  // The third insert repeats the first one's id, so the two rows before it have to be rolled back.
  await expect(atomicWrite(() => [user('a'), user('b'), user('a')])).rejects.toThrow('UNIQUE constraint failed');
  expect(await db.select().from(users)).toEqual([]);
  await atomicWrite(() => []);
  // The statements run in the order given: `a` is inserted and deleted again, and only `b`
  // remains.
  await atomicWrite(handle => [user('a'), handle.delete(users).where(eq(users.id, 'a')), user('b')]);
  expect(await db.select({ id: users.id }).from(users)).toEqual([{ id: 'b' }]);
  // A raw query has a `run` method but doesn't come from the builder. The batch is refused as a
  // whole, so `c` isn't written either.
  const notBuilt = db.get(sql`select 1 as one`) as unknown as { run(): unknown };
  await expect(db.batch?.([user('c'), notBuilt])).rejects.toThrow('not a statement of the query builder');
  expect(await db.select().from(users)).toHaveLength(1);
  // A handle without `batch` is refused even for an empty list, for which nothing would have to be
  // written.
  await runWithRequestContext({ db: {} as typeof db }, () =>
    expect(atomicWrite(() => [])).rejects.toThrow(
      'atomicWrite requires a D1-backed `db` (no `.batch` on the active handle).',
    ),
  );
  // The first attempt fails, and the batch is repeated as a whole. Each row is there once.
  await runWithRequestContext({ db: createD1Db(openD1Database(['Network connection lost.'])) }, async () => {
    await atomicWrite(() => [user('d'), user('e')]);
    expect(await db.select({ id: users.id }).from(users)).toEqual([{ id: 'd' }, { id: 'e' }]);
  });
});

// The third column provokes the failure. SQLite doesn't lower `max_page_count` below the current
// size, so 1 means that the file can't grow. A blob of 2000000000 bytes exceeds the default limit
// of 1000000000.
test.each([
  ['database_error', 'SELECT nothing FROM nowhere', ''],
  ['database_blocked', 'DELETE FROM users', 'PRAGMA query_only = 1'],
  ['disk_full', 'CREATE TABLE more (a)', 'PRAGMA max_page_count = 1'],
  ['too_much_data', 'SELECT zeroblob(2000000000)', ''],
])('a failure of the class %s becomes a sentence', (code, query, cause) => {
  // `using` restores the spy at the end of the test, even if an expectation fails.
  using _ = vi.spyOn(console, 'error').mockReturnValue();
  data = openPlatformData();
  data.sqlite.exec(cause);
  let failure: unknown;
  try {
    // The local handle runs this synchronously, so the error is thrown here and not as a
    // rejection.
    db.run(sql.raw(query));
  } catch (error) {
    failure = error;
  }
  // The failure is wrapped to show that the `cause` chain is searched. The pattern admits only
  // letters, spaces, commas and apostrophes in the first sentence, which keeps out SQL and names
  // with underscores.
  const shown = asDatabaseError(new Error('outer', { cause: failure }));
  expect(shown).toMatchObject({ code, message: expect.stringMatching(/^[A-Z][a-z ,']+\./) });
});

test('a start waits while another program writes', async () => {
  const path = join(tmpdir(), `kivo-busy-${process.pid}.db`);
  onTestFinished(() => rmSync(path));
  createLocalSqliteDb(path).close();
  // The lock is held by a worker because opening the database blocks this thread. On the same
  // thread, the `COMMIT` could never run. Nobody notifies the `Atomics.wait`, so it simply sleeps
  // for 200 ms.
  const backup = `
    const { parentPort, workerData } = require('node:worker_threads');
    const other = new (require('node:sqlite').DatabaseSync)(workerData);
    other.exec('BEGIN IMMEDIATE');
    parentPort.postMessage('locked');
    // Until the main thread waits for the lock.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
    other.exec('COMMIT');
    other.close();
  `;
  const worker = new Worker(backup, { eval: true, workerData: path });
  await once(worker, 'message');
  data = openPlatformData(path);
  // The event can't be missed: while the database was being opened, this thread was blocked and
  // received no events.
  await once(worker, 'exit');
});

test('reads succeed while another program drops many indexes', async () => {
  const path = join(tmpdir(), `kivo-schema-${process.pid}.db`);
  onTestFinished(() => rmSync(path));
  data = openPlatformData(path);
  // Each `DROP INDEX` is a transaction of its own that changes the schema, so up to 2000 times a
  // read can find that its prepared statement is out of date. The worker reports only after
  // creating everything, so the reads overlap with the drops.
  const install = `
    const { parentPort, workerData } = require('node:worker_threads');
    const other = new (require('node:sqlite').DatabaseSync)(workerData, { timeout: 10_000 });
    const numbers = Array(2000).keys().toArray();
    const create = n => 'CREATE TABLE c_' + n + ' (id); CREATE INDEX ix_' + n + ' ON c_' + n + ' (id);';
    other.exec('PRAGMA synchronous = OFF; BEGIN;' + numbers.map(create).join('') + 'COMMIT');
    parentPort.postMessage('started');
    for (const n of numbers) other.exec('DROP INDEX ix_' + n);
    other.close();
  `;
  const worker = new Worker(install, { eval: true, workerData: path });
  await once(worker, 'message');
  let isRunning = true;
  worker.once('exit', () => {
    isRunning = false;
  });
  while (isRunning) {
    expect(await db.select().from(users)).toEqual([]);
    // Gives the event loop a turn. Without it, the `exit` event might never arrive, and the loop
    // would not end.
    await new Promise(setImmediate);
  }
});

test('deletes cascade, in memory and in a file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-db-'));
  for (const path of [':memory:', join(folder, 'data.db')]) {
    data = openPlatformData(path);
    // Foreign keys must be enforced for both kinds of database, or the cascades below would not
    // happen.
    await expect(addApp('a', 'nobody')).rejects.toThrow('FOREIGN KEY constraint failed');
    await addUser('u');
    await addApp('a', 'u');
    await addApp('fork', 'u', { forkedFromAppId: 'a' });
    const env = { ownerId: 'u', appId: 'a', baseKey: 'k', baseDigest: 'd', network: {}, mounts: {}, limits: {} };
    await db.insert(envSpecs).values({ id: 'e', specHash: 'h', createdAt: at, updatedAt: at, ...env });
    const version = { ownerId: 'u', appId: 'a', versionNumber: 1, spec: {}, source: 'initial', createdAt: at } as const;
    await db.insert(appVersions).values({ id: 'v', envSpecId: 'e', ...version });
    await db.insert(sessions).values({ id: 's', ownerId: 'u', appId: 'a', createdAt: at });
    const invited = { appId: 'a', roles: [], status: 'invited', createdAt: at } as const;
    await db.insert(appMembers).values([
      { id: 'm1', email: '1', ...invited },
      { id: 'm2', email: '2', ...invited },
    ]);
    // The id is new, so what clashes is the email within the same app.
    await expect(db.insert(appMembers).values({ id: 'm3', email: '1', ...invited })).rejects.toThrow('UNIQUE');
    // The version still refers to the env spec, so the spec can't be deleted on its own. The
    // versions have to go first.
    await expect(db.delete(envSpecs)).rejects.toThrow('FOREIGN KEY constraint failed');
    await db.delete(appVersions);
    await db.delete(apps).where(eq(apps.id, 'a'));
    // A fork outlives its origin and only loses the reference to it, unlike the sessions, env
    // specs and members, which are deleted with the app.
    expect(await db.select({ id: apps.id, from: apps.forkedFromAppId }).from(apps)).toEqual([
      { id: 'fork', from: null },
    ]);
    for (const table of [sessions, envSpecs, appMembers]) expect(await db.select().from(table)).toEqual([]);
    // Only the file is checked, since a database in memory can't have a write-ahead log.
    if (path !== ':memory:') {
      expect(data.sqlite.prepare('PRAGMA journal_mode').get()).toEqual({ journal_mode: 'wal' });
      expect(data.sqlite.prepare('PRAGMA synchronous').get()).toEqual({ synchronous: 2 });
    }
    data.close();
    data = undefined;
  }
  rmSync(folder, { recursive: true });
});

test('missing tables are created atomically and existing ones are left alone', () => {
  const local = createLocalSqliteDb(':memory:');
  const names = () => local.sqlite.prepare("SELECT name FROM sqlite_master WHERE name NOT LIKE 'sqlite_%'").all();
  // This `users` table has no `email` column, so the creation of the schema fails partway. Nothing
  // of it may be left: the next count still finds just these two tables.
  local.sqlite.exec('CREATE TABLE c_1 (id TEXT); CREATE TABLE users (id text PRIMARY KEY)');
  expect(() => ensureLocalPlatformSchema(local)).toThrow('no such column: email');
  expect(names()).toHaveLength(2);
  local.sqlite.exec('DROP TABLE users');
  ensureLocalPlatformSchema(local);
  ensureLocalPlatformSchema(local);
  // The 1 is the unrelated `c_1`, which must survive. The rest counts what the schema creates, so
  // it has to be adapted when the schema grows.
  expect(names()).toHaveLength(1 + 63 + 126);
  local.close();
});

test('the session logs of earlier versions are deleted once', () => {
  data = openPlatformData();
  const { sqlite } = data;
  const left = () => {
    clearOldSessionLogs({ sqlite });
    return sqlite.prepare('SELECT id FROM session_logs').all().length;
  };
  const insert = sqlite.prepare(
    "INSERT INTO session_logs VALUES (?, 'u', 's', 'a', 'operation.call', 'ok', 1, '{}', 1)",
  );
  // The inserted rows name a user and a session that don't exist.
  sqlite.exec('PRAGMA foreign_keys = OFF');
  insert.run('old');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // Makes the deletion fail. That must only warn, and must not count as done, so the next call
  // deletes the old row. After that success, a new row is left alone.
  sqlite.exec('PRAGMA query_only = ON');
  expect([left(), warn.mock.calls.length]).toEqual([1, 1]);
  sqlite.exec('PRAGMA query_only = OFF');
  expect(left()).toBe(0);
  insert.run('new');
  expect(left()).toBe(1);
  warn.mockRestore();
});

test('a write whose answer was lost is neither repeated nor reported as failed', async () => {
  const lost = 'answer: Network connection lost.';
  // With this prefix, the fake carries out the statement and then loses its answer, for the first
  // insert and again for the batch.
  const handle = createD1Db(openD1Database([lost, '', lost]));
  const send = (id: string) =>
    handle.insert(llmProxyAnomalies).values({ id, kind: 'bad_frame', protocol: '', createdAt: at });
  await send('first');
  expect(await handle.batch?.([send('second')])).toMatchObject([{ meta: { changes: 1 } }]);
  expect(await handle.select({ id: llmProxyAnomalies.id }).from(llmProxyAnomalies)).toEqual([
    { id: 'first' },
    { id: 'second' },
  ]);
  // Here the row really existed before the call, so the conflict must still be reported.
  await expect(send('first')).rejects.toThrow();
});

test('transient cloud database errors are retried at most twice, others are thrown at once', async () => {
  const lost = 'D1_ERROR: Network connection lost.';
  // Two failures use up both retries, and the third attempt succeeds. Below, the third attempt
  // fails as well, and its error is the one thrown.
  const handle = createD1Db(openD1Database([lost, lost]));
  expect(await handle.select().from(users)).toEqual([]);
  const failing = createD1Db(openD1Database([lost, lost, 'Service is overloaded']));
  await expect(failing.select().from(users)).rejects.toSatisfy(error => collectMessage(error).includes('overloaded'));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // This error isn't transient, so it takes a single call and causes no warning about a retry.
  const refused = vi.fn(async () => {
    throw new Error('no such table: x');
  });
  await expect(withD1Retry(refused, 'run')).rejects.toThrow('no such table: x');
  expect(refused).toHaveBeenCalledTimes(1);
  expect(warn).not.toHaveBeenCalled();
  warn.mockRestore();
});
