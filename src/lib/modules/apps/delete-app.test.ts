/*
 * Deletes an app that has collections, assets, an env spec and a version, and checks what remains
 * in the database, in its shard and on disk. Some tests provoke failures with real SQLite
 * obstacles, such as a view or a trigger, to show which steps may fail alone and which must undo
 * everything. The order under test is one atomic write for the rows, then the files, then the
 * collection tables.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { installKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { activeDb, db, handleFor } from '#infra/db/db.ts';
import { appShards, apps, appVersions, collections, envSpecs, files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { openD1Database } from '#test/fakes/d1-database.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { writeAsset } from './assets/service.ts';
import { ensureCollectionTable } from './collections/store.ts';
import { deleteAllButTables, deleteApp, dropTablesAtOnce } from './delete-app.ts';

const at = new Date(0);
let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('owner');
  await addApp('app', 'owner');
});
afterEach(() => {
  vi.restoreAllMocks();
  data.close();
});

/**
 * Takes the database for the collection tables, since they can be on a shard while all rows stay
 * in the platform database.
 */
async function fill(collectionDb = activeDb()) {
  for (const name of ['a', 'b']) {
    const id = randomUUID();
    await db.insert(collections).values({ id, ownerId: 'owner', appId: 'app', name, schemaJson: {}, createdAt: at });
    await ensureCollectionTable(collectionDb, id);
  }
  const asset = { tenantId: 'owner', appId: 'app', scope: 'app-asset', name: 'x', mimeType: 'text/plain' } as const;
  for (const text of ['one', 'two']) await writeAsset({ ...asset, bytes: Buffer.from(text) });
  const env = { ownerId: 'owner', appId: 'app', baseKey: '', baseDigest: '', network: {}, mounts: {}, limits: {} };
  await db.insert(envSpecs).values({ id: 'e', specHash: 'h', createdAt: at, updatedAt: at, ...env });
  // The version refers to the env spec, so deleting the app only succeeds if its versions go
  // first.
  const version = {
    ownerId: 'owner',
    appId: 'app',
    versionNumber: 1,
    spec: {},
    source: 'initial',
    createdAt: at,
  } as const;
  await db.insert(appVersions).values({ id: 'v', envSpecId: 'e', ...version });
}

/**
 * The underscore is escaped because LIKE takes it for any character, which would let in other
 * tables that start with c. Views are listed too, which the failure tests rely on.
 */
const tables = () => data.sqlite.prepare("SELECT name FROM sqlite_master WHERE name LIKE 'c\\_%' ESCAPE '\\'").all();
const objects = () => readdirSync(join(data.folder, 'files/owner/asset'));

test('deleting an app removes all its data and nothing else', async () => {
  await fill();
  // The fork points at both the app and its version. It must survive with these references set to
  // null, and so must its file.
  await addApp('fork', 'owner', { forkedFromAppId: 'app', forkedFromVersionId: 'v' });
  await db
    .insert(files)
    .values({ id: 'f', ownerId: 'owner', appId: 'fork', name: 'f', size: 1, path: 'p', createdAt: at });
  await deleteApp('app');
  const left = await db.select({ id: apps.id, from: apps.forkedFromAppId, of: apps.forkedFromVersionId }).from(apps);
  expect(left).toEqual([{ id: 'fork', from: null, of: null }]);
  expect(await db.select({ id: files.id }).from(files)).toEqual([{ id: 'f' }]);
  expect(tables()).toEqual([]);
  expect(objects()).toEqual([]);
  // Deleting an app that is already gone is no error.
  await deleteApp('app');
});

test("an app's tables are dropped from its shard, also if this worker never used it", async () => {
  const shard = openD1Database();
  installKivoCloudflareEnv({ KIVO_APP_DATA_SHARDS: 's1:DB_S1', DB_S1: shard });
  onTestFinished(() => installKivoCloudflareEnv(undefined));
  // The tables and the mapping are written directly, so no earlier call has resolved this app's
  // shard. The deletion has to look it up before the app's row goes, as the mapping goes with it.
  await fill(handleFor(shard));
  await db.insert(appShards).values({ appId: 'app', shardId: 's1', assignedAt: at });
  expect(shard.collectionTables()).toHaveLength(2);
  await deleteApp('app');
  expect(shard.collectionTables()).toEqual([]);
  expect(await db.select().from(apps)).toEqual([]);
});

test('no file waits for large tables to be dropped', async () => {
  await fill();
  // The collection tables still exist at this point; the caller gets their ids and drops them
  // later.
  await deleteAllButTables('app');
  expect(objects()).toEqual([]);
});

test('cleanup failures after the app row is deleted are only logged', async () => {
  await fill();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const [stuck] = await db.select().from(collections).where(eq(collections.name, 'a'));
  data.sqlite.exec(`DROP TABLE c_${stuck?.id.replaceAll('-', '')}`);
  // DROP TABLE fails on a view even with IF EXISTS, so a view of the same name stands for a table
  // that can't be dropped.
  data.sqlite.exec(`CREATE VIEW c_${stuck?.id.replaceAll('-', '')} AS SELECT 1`);
  // Only the first file's deletion fails; the second must still be tried.
  vi.spyOn(getPrivateObjectStore(), 'delete').mockRejectedValueOnce(new Error('busy'));
  await deleteApp('app');
  // Files come before tables, so the warnings have this order.
  expect(warn.mock.calls.map(([text]) => text)).toEqual([
    expect.stringMatching(/^\[deleteApp\] objectStore\.delete\(owner\/asset\/.*\) failed:$/),
    `[deleteApp] drop collection table ${stuck?.id} failed:`,
  ]);
  // What remains is the view and the one file whose deletion failed.
  expect(tables()).toHaveLength(1);
  expect(objects()).toHaveLength(1);
  expect(await db.select().from(apps)).toEqual([]);
});

test("a table that can't be dropped doesn't keep the others", async () => {
  await fill();
  const removed = await deleteAllButTables('app');
  const stuck = `c_${removed.collectionIds[0]?.replaceAll('-', '')}`;
  data.sqlite.exec(`DROP TABLE ${stuck}; CREATE VIEW ${stuck} AS SELECT 1`);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The view makes the combined drop fail as a whole, and the fallback then drops the tables one
  // by one, so only the view is left.
  await dropTablesAtOnce(removed);
  expect(tables()).toEqual([{ name: stuck }]);
});

test('a failed deletion leaves the app intact', async () => {
  await fill();
  // The trigger fires on the app's row, after the versions were deleted in the same atomic write.
  // The version that is still there shows that the write was rolled back.
  data.sqlite.exec("CREATE TRIGGER no_delete BEFORE DELETE ON apps BEGIN SELECT RAISE(ABORT, 'locked'); END");
  await expect(deleteApp('app')).rejects.toThrow('locked');
  expect(tables()).toHaveLength(2);
  expect(await db.select().from(appVersions)).toHaveLength(1);
  // Files are only deleted after that write succeeds, so both are still on disk.
  expect(existsSync(join(data.folder, 'files/owner/asset'))).toBe(true);
  expect(objects()).toHaveLength(2);
});
