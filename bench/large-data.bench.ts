/*
 * Fills one app with 100,000 rows, then lets it run heavy tasks one at a time while a second app
 * keeps reading and writing. For each task it reports the longest time that a single read and a
 * single write of the second app took. The tasks share one database file and build on each other,
 * so their order matters.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ensureCollection } from '#modules/apps/collections/registry.ts';
import { collectionTable } from '#modules/apps/collections/store.ts';
import { deleteAllButTables } from '#modules/apps/delete-app.ts';
import { accessContextFor, EMPTY_ACCESS_POLICY } from '#platform/dsl/access/access.ts';
import { runAppTask } from '#platform/operations/app-data/run-app-task.ts';
import { invokeUnlogged } from '#platform/operations/invoke.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import type { Bench, Figure } from './support/measure.ts';

/**
 * At 1,900 characters of text each, the rows come to about 190 MB before their other fields.
 */
const ROWS = 100_000;
/** Enough for the data process of the other app, too. */
const OTHER_ROWS = 3000;

/** How long one app's call waits while another app works on 200 MB of rows. */
const bench: Bench = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-large-'));
  const file = join(folder, 'data.db');
  const data = openPlatformData(file);
  await addUser('ada');
  const caller = async (appId: string) => ({
    tenantId: 'ada',
    appId: await addApp(appId, 'ada'),
    viewer: { kind: 'user', id: 'ada' } as const,
    access: accessContextFor(EMPTY_ACCESS_POLICY, { isOwner: true, signedIn: true }),
    forwardsJson: true,
  });
  const large = await caller('large');
  const small = await caller('small');
  const { id } = await ensureCollection(large, 'notes');
  // Fills the table directly in one statement, without the operations. `kind` is n modulo 1,000,
  // so the filter for kind 7 matches 100 rows, whereas n = 7 matches one.
  data.sqlite.exec(`WITH RECURSIVE rows(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM rows WHERE n < ${ROWS})
    INSERT INTO ${collectionTable(id)} (id, data, created_at, updated_at)
    SELECT hex(randomblob(16)), json_object('n', n, 'kind', n % 1000, 'text', printf('%.*c', 1900, 'x')), 0, 0 FROM rows`);
  // Moves the inserted rows from the log into the database file and empties the log, so that the
  // first measured task doesn't pay for it.
  data.sqlite.exec('PRAGMA wal_checkpoint(TRUNCATE)');

  // Returns a function, so that a call can be described here and started later. `params` is spread
  // last and can therefore replace the collection.
  const call =
    (operation: string, params: object, app = large) =>
    () =>
      invokeUnlogged(`platform.db.${operation}`, { collection: 'notes', ...params }, app);
  // A read of the same collection would wait for the write.
  const read = call('query', { collection: 'others', where: { n: 7 } }, small);
  const write = call('insert', { rows: [{ n: 1 }] }, small);
  await write();
  const others = Array.from({ length: OTHER_ROWS }, (_, n) => ({ n }));
  await call('insert', { collection: 'others', rows: others }, small)();
  await read();

  // This has to be the last task, since the others work on the app that it deletes.
  const removeLarge = async () => {
    const tables = await deleteAllButTables('large');
    await runAppTask(tables, 'dropTables', tables);
  };

  // Repeats the request until the work is done, and at least once even if the work ends at once.
  // If the work fails, the wait fails too.
  const longestWait = async (request: () => Promise<unknown>, work: Promise<unknown>) => {
    let longest = 0;
    const done = work.then(() => 'done');
    do {
      const start = performance.now();
      await request();
      // The pause is inside the measured time, so a blocked event loop counts as waiting, and a
      // result is never much below 1 ms.
      await sleep(1);
      longest = Math.max(longest, performance.now() - start);
    } while ((await Promise.race([done, undefined])) !== 'done');
    return longest;
  };
  const tasks: [name: string, work: () => Promise<unknown>, maxWriteMs?: number][] = [
    ['filters by a field for the first time', call('query', { where: { kind: 7 } }), 500],
    ['updates by an unindexed field', call('update', { where: { n: 7 }, patch: { n: 8 } }), 500],
    ['changes all its rows', call('update', { where: {}, patch: { n: 9 } }), 1500],
    [`reads ${ROWS.toLocaleString('en')} rows`, call('query', { select: ['n', 'kind'] })],
    ['is removed', removeLarge, 500],
  ];
  const figures: Figure[] = [];
  for (const [name, work, maxWriteMs = 100] of tasks) {
    // The app's process answers the next call when it has written the log back.
    const working = work().then(call('query', { limit: 1 }));
    // Both loops run at the same time against the same work, so reads and writes also compete with
    // each other.
    const [reading = 0, writing = 0] = await Promise.all([longestWait(read, working), longestWait(write, working)]);
    const wait = (verb: string) => `longest wait of another app to ${verb} while one ${name}`;
    figures.push({ name: wait('read'), measured: reading, limit: 100, unit: 'ms' });
    figures.push({ name: wait('write'), measured: writing, limit: maxWriteMs, unit: 'ms' });
  }
  data.close();
  rmSync(folder, { recursive: true });
  return figures;
};
export default bench;
