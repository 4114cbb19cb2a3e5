/*
 * Checks that operations on an app's data give the same results whether they are small or large
 * enough for the app's own process, and what happens when such a process is stopped, times out or
 * runs out of memory. Each test gets a new database in a real file, because the process opens it
 * by its path. Several tests make a statement endless with a recursive view, wait until it holds
 * the write lock, and then end the app, the processes or the host. Others look at the size of
 * SQLite's log afterwards.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SerializedJson } from '#base/serialized-json.ts';
import { ensureCollection } from '#modules/apps/collections/registry.ts';
import { collectionTable } from '#modules/apps/collections/store.ts';
import { saveFile } from '#modules/apps/files/store.ts';
import { getSessionState } from '#modules/apps/sessions/session-state.ts';
import { createSession } from '#modules/apps/sessions/session-store.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { invokeUnlogged } from '../invoke.ts';
import { OperationParamsError } from '../operation.ts';
import { AppProcesses, getAppProcesses, installAppProcesses } from './app-processes.ts';
import { runAppTask } from './run-app-task.ts';

let folder: string;
let data: ReturnType<typeof openPlatformData>;
let table: string;
// The order matters: the app needs its owner, and the collection needs the app. `table` is the SQL
// table behind `notes`, for tests that go past the operations.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'kivo-rows-'));
  data = openPlatformData(join(folder, 'data.db'));
  await addApp('app', await addUser('ada'));
  table = collectionTable((await ensureCollection({ tenantId: 'ada', appId: 'app' }, 'notes')).id);
});
// Closed first, because some systems refuse to delete a file that is open.
afterEach(() => {
  data.close();
  rmSync(folder, { recursive: true });
});

/**
 * Installing closes the processes used so far, so this comes before the calls that it should
 * limit. Limits that aren't given keep their defaults.
 */
const limitProcesses = (limits: ConstructorParameters<typeof AppProcesses>[2]) =>
  installAppProcesses(new AppProcesses(join(folder, 'data.db'), data.folder, limits));

/** With ids from 0. */
const addRows = (count: number, fields = `'n', value`) =>
  data.sqlite.exec(`INSERT INTO ${table} (id, data, created_at, updated_at)
    SELECT value, json_object(${fields}), 0, 0 FROM json_each('${JSON.stringify([...Array(count).keys()])}')`);

/**
 * `params` comes last, so a test can name another collection than `notes`.
 */
const call = (operation: string, params: object = {}, forwardsJson = false) =>
  invokeUnlogged(
    `platform.db.${operation}`,
    { collection: 'notes', ...params },
    { tenantId: 'ada', appId: 'app', viewer: { kind: 'user', id: 'ada' }, forwardsJson },
  );

// With 100, Ada owns the rows 0 to 99, half of them of kind 0, and Bob owns row 100, which no call
// may count. The first two writes move 50 rows and then row 1 to kind 2, which leaves 49 of kind 1
// to delete. The reads start before any write is awaited, so their results depend on the order of
// the calls alone.
test.each([
  ['small', 100],
  ['large', 3000],
])('in a %s collection, calls see the writes before them, also if nobody awaits these', async (_size, count) => {
  addRows(count + 1, `'n', value, 'kind', value % 2`);
  data.sqlite.exec(`UPDATE collections SET scope = 'user';
    UPDATE ${table} SET owner_key = iif(id = '${count}', 'u:bob', 'u:ada')`);
  // Serves as a patch, as a new row and as a filter.
  const patch = { done: true };
  const writes = [
    call('update', { where: { kind: 0 }, patch: { kind: 2 } }),
    call('update', { where: { _id: '1' }, patch: { kind: 2 } }),
    call('update', { where: { kind: 2 }, patch }),
    call('insert', { rows: [patch] }),
    call('delete', { where: { kind: 1 } }),
    call('increment', { where: { n: 2 }, field: 'n' }),
    call('update', { where: { _id: '2', _version: 2 }, patch: { text: 'x'.repeat(count * 400) } }),
  ];
  // By descending `n`, the marked rows begin with 98 and 96, so an offset of 1 gives 96, which is
  // `count - 4`. The inserted row has no `n` and comes last.
  const reads = [
    call('aggregate', { op: 'count' }),
    call('query', { where: patch, orderBy: [{ field: 'n', dir: 'desc' }], select: ['n'], limit: 1, offset: 1 }),
    call('query', { where: { _id: '2' }, select: ['n'] }),
  ];
  // The 50 even rows, row 1 and the inserted one: 52 of 100.
  const left = count / 2 + 2;
  expect(await Promise.all(reads)).toEqual([
    { value: left },
    [{ _id: `${count - 4}`, _version: 2, n: count - 4 }],
    [{ _id: '2', _version: 3, n: 3 }],
  ]);
  // Row 2 has been changed three times by the end: its kind, `done` and the increment. So the last
  // update, which expects version 2, finds version 3 and reports a conflict instead of writing.
  expect(await Promise.all(writes)).toMatchObject([
    { updated: count / 2 },
    { updated: 1 },
    { updated: left - 1 },
    { inserted: 1 },
    { deleted: count / 2 - 1 },
    { updated: 1 },
    { updated: 0, conflict: true },
  ]);
});

test('a caller that only forwards a large result gets its text', async () => {
  addRows(3000);
  const result = await call('query', {}, true);
  expect(result).toBeInstanceOf(SerializedJson);
  const { text, preview } = result as SerializedJson;
  expect(JSON.parse(text)).toEqual(await call('query'));
  expect(preview).toMatchObject({ kind: 'array', length: 3000, head: [{ n: 0 }, { n: 1 }, { n: 2 }] });
});

test('errors keep their class, code and details', async () => {
  // When an index on an expression is violated, SQLite's message names the index and no column, so
  // the field `n` has to be part of the index's name.
  data.sqlite.exec(`CREATE UNIQUE INDEX ${table.replace('c_', 'ix_')}_n ON ${table} (json_extract(data, '$.n'))`);
  addRows(3000);
  await expect(call('update', { where: {}, patch: { n: 1 } })).rejects.toMatchObject({
    code: 'unique_violation',
    details: { field: 'n' },
  });
  // A class doesn't survive the way between processes. `toError` builds this one again from the
  // code 'invalid_params'.
  await expect(call('delete', { where: { n: [] } })).rejects.toThrow(OperationParamsError);
});

/** A call that is long enough for the app's process, and never ends there. */
const endlessCall = () => {
  // The view takes the table's name and columns but never runs out of rows, so a count over it
  // can't finish.
  data.sqlite.exec(`DROP TABLE ${table}; CREATE VIEW ${table} AS
    WITH RECURSIVE step(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM step)
    SELECT '' AS id, json_object('n', n) AS data FROM step`);
  return call('aggregate', { op: 'count', where: { text: 'x'.repeat(1_000_000) } });
};

/** In the app's process. */
async function saveLongState() {
  const { id } = await createSession('ada', 'app');
  const state = { text: 'x'.repeat(2_000_000) };
  // With its 2,000,011 bytes, this is sent in three parts: two of 1,000,000 and one of 11. The
  // comparison below fails if they are put together wrongly.
  const bytes = new TextEncoder().encode(JSON.stringify(state));
  await runAppTask({ appId: 'app', collectionIds: [] }, 'writeSessionState', 'ada', id, bytes);
  expect(await getSessionState('ada', id)).toEqual(state);
}

/**
 * The trigger asks for the maximum of an endless series, so the insert never returns and keeps the
 * write lock until its process is killed.
 */
const makeInsertsEndless = () =>
  data.sqlite.exec(`CREATE TABLE result (n); CREATE VIEW endless AS
    WITH RECURSIVE step(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM step) SELECT max(n) AS n FROM step;
    CREATE TRIGGER slow AFTER INSERT ON ${table} BEGIN INSERT INTO result SELECT n FROM endless; END`);
/**
 * Takes the write lock and gives it back, so it throws exactly while someone else is writing.
 */
const write = () => data.sqlite.exec('BEGIN IMMEDIATE; ROLLBACK');
/**
 * The lock is the sign that the process is inside its write, not just starting or waiting.
 */
const untilLocked = () => vi.waitFor(() => expect(write).toThrow('locked'));
/** Enough for the app's process. */
const longRows = [{ text: 'x'.repeat(1_500_000) }];

test('removing an app stops what it does, and what waits for that', async () => {
  makeInsertsEndless();
  const calls = ['notes', 'other'].map(collection => call('insert', { collection, rows: longRows }));
  // The handlers are attached before the app ends. Otherwise, the rejections could count as
  // unhandled.
  const ends = Promise.all(calls.map(each => expect(each).rejects.toMatchObject({ code: 'app_removed' })));
  await untilLocked();
  // Rejects the running insert at once. The other finds `isRemoved` when its turn comes.
  getAppProcesses()?.end('app');
  await ends;
});

test('a file that takes very long holds up no rows, and ends with its app', async () => {
  // A few bytes that stand for a billion rows, so parsing goes on until its process is stopped.
  const row = '<table:table-row table:number-rows-repeated="1000000000"><table:table-cell office:value-type="string">';
  const sheet = `<table:table table:name="S">${row}<text:p>a</text:p></table:table-cell></table:table-row></table:table>`;
  const bytes = Buffer.from(`<?xml version="1.0"?><office:document>${sheet}</office:document>`);
  const { id: fileId } = await saveFile({ tenantId: 'ada', appId: 'app', name: 'a.fods', mimeType: null, bytes });
  const parsing = invokeUnlogged('platform.file.parseExcel', { fileId }, { tenantId: 'ada', appId: 'app' });
  const end = expect(parsing).rejects.toMatchObject({ code: 'app_removed' });
  addRows(3000);
  // Answers while the file is still being parsed, because an app has separate queues and processes
  // for rows and files.
  expect(await call('aggregate', { op: 'count' })).toEqual({ value: 3000 });
  getAppProcesses()?.end('app');
  await end;
});

// With a decimal comma, 1.250 would mean 1250, so the text is ambiguous. 1.5 isn't, and becomes a
// number.
test('on a system with decimal commas, 1.250 in a comma-separated file stays text', async () => {
  const file = { tenantId: 'ada', appId: 'app', name: 'a.csv', mimeType: null, bytes: Buffer.from('a,b\n1.250,1.5') };
  const { id: fileId } = await saveFile(file);
  // An app's process takes the language from here when it starts.
  vi.stubEnv('LC_ALL', 'de_DE.UTF-8');
  const { rows } = (await invokeUnlogged('platform.file.parseExcel', { fileId }, file)) as { rows: unknown };
  expect(rows).toEqual([{ a: '1.250', b: 1.5 }]);
});

test('a call that takes too long fails, and what waits for it goes to a new process', async () => {
  limitProcesses({ callMs: 100 });
  const end = expect(endlessCall()).rejects.toMatchObject({ code: 'timed_out' });
  // Waits behind the endless call. When that is killed, the worker forgets its process, and the
  // next task starts another.
  await saveLongState();
  await end;
});

test('when the host quits, reads end and the last writes are still done', async () => {
  addRows(3000);
  const reads = [endlessCall(), call('query', { collection: 'other' })];
  // The process has begun the first, and the insert waits for it.
  await nextTurn();
  // Uses `other`, because `endlessCall` has replaced the table of `notes`.
  const insert = () => call('insert', { collection: 'other', rows: longRows });
  const started = insert();
  await nextTurn();
  getAppProcesses()?.close();
  await expect(reads[0]).rejects.toMatchObject({ code: 'closing' });
  // The first insert was waiting and the second comes after the close. Neither has begun in a
  // process, so both can still be carried out without storing anything twice, as the count of 2
  // confirms.
  expect(await Promise.all([started, insert()])).toMatchObject([{ inserted: 1 }, { inserted: 1 }]);
  expect(await call('aggregate', { collection: 'other', op: 'count' })).toEqual({ value: 2 });
});

test('a write that has begun when the host quits is stored once or not at all', async () => {
  limitProcesses({ lastWriteMs: 60_000 });
  const rows = Array.from({ length: 50_000 }, () => ({}));
  const stored = call('insert', { rows });
  const count = () => data.sqlite.prepare(`SELECT count(*) AS n FROM ${table}`).get()?.n;
  // The reply takes longer.
  while (count() === 0) await nextTurn();
  await getAppProcesses()?.close();
  expect(await stored).toMatchObject({ inserted: rows.length });
  expect(count()).toBe(rows.length);

  // The closed processes take no more tasks, so the second half needs new ones. After 100 ms the
  // endless insert is killed, and SQLite drops what was not committed: the count stays at 50,000.
  limitProcesses({ lastWriteMs: 100 });
  makeInsertsEndless();
  const endless = expect(call('insert', { rows })).rejects.toMatchObject({ code: 'closing' });
  await untilLocked();
  await getAppProcesses()?.close();
  await endless;
  expect(count()).toBe(rows.length);
});

test('a session that is being saved when the host quits is saved', async () => {
  const saved = saveLongState();
  // The save may or may not have reached the process by now. It has to be stored in both cases.
  await nextTurn();
  getAppProcesses()?.close();
  await saved;
});

test('a long write ends with its host, and the next one can write at once', async () => {
  makeInsertsEndless();
  // A host of its own, which can be killed without ending the test. It calls `run` without a kind,
  // so no time limit applies that could end the insert instead. After `-e`, the arguments start at
  // `argv[1]`.
  const program = `import { AppProcesses } from ${JSON.stringify(join(import.meta.dirname, 'app-processes.ts'))};
    const insert = ['platform.db.insert', { collection: 'notes', rows: [{}] }, { tenantId: 'ada', appId: 'app' }];
    await new AppProcesses(process.argv[1], process.argv[2]).run('app', 'runOperation', insert);`;
  const args = ['--no-warnings', '--input-type=module', '-e', program, join(folder, 'data.db'), data.folder];
  const host = spawn(process.execPath, args);
  await untilLocked();
  // Leaves the host no chance to stop its process, which must notice the end by itself.
  host.kill('SIGKILL');
  await vi.waitFor(write);
});

test('a call that runs out of memory fails alone', async () => {
  limitProcesses({ heapMb: 50 });
  const rows = Array.from({ length: 300_000 }, () => ({}));
  // Running out of memory ends the process with a signal, which is reported as 'too_much_data'.
  // The count below then gets a new process.
  await expect(call('insert', { rows })).rejects.toMatchObject({ code: 'too_much_data' });
  addRows(3000);
  expect(await call('aggregate', { op: 'count' })).toEqual({ value: 3000 });
});

/**
 * Polls, because the log is truncated only after the reply has been sent.
 */
const untilLogIsShort = () =>
  vi.waitFor(() => expect(statSync(join(folder, 'data.db-wal')).size).toBeLessThan(1_000_000));

test('a large write leaves no large log, whether it succeeds or fails', async () => {
  const rows = [{ text: 'x'.repeat(20_000_000) }];
  await call('insert', { rows });
  await untilLogIsShort();
  // The trigger fires after the row has been written, so the change fails late. Its text imitates
  // SQLite's own message, which leads to the code 'check_violation'.
  const refuseRows = `CREATE TRIGGER no_more AFTER INSERT ON ${table} BEGIN SELECT RAISE(ABORT, 'CHECK constraint failed'); END`;
  // The app's process may not have unlocked the database yet.
  await vi.waitFor(() => data.sqlite.exec(refuseRows));
  await expect(call('insert', { rows })).rejects.toMatchObject({ code: 'check_violation' });
  await untilLogIsShort();
});

test('a call waits for no reader, however large the log is', async () => {
  addRows(3000);
  const other = new DatabaseSync(join(folder, 'data.db'));
  // The open transaction keeps its view of the database, so the log can't be truncated until this
  // connection closes.
  other.exec(`BEGIN; SELECT count(*) FROM ${table}`);
  // 6 MB is more than `MAX_LOG_BYTES`, below which the process leaves the log alone.
  data.sqlite.exec(`CREATE TABLE large AS SELECT zeroblob(6000000)`);
  expect(await call('update', { where: { n: 7 }, patch: { n: 8 } })).toEqual({ updated: 1 });
  expect(await call('aggregate', { op: 'count' })).toEqual({ value: 3000 });
  other.close();
  // The app's process tries again.
  await untilLogIsShort();
});
