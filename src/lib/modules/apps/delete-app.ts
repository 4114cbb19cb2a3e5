import { eq } from 'drizzle-orm';
import { atomicWrite, db } from '#infra/db/db.ts';
import { apps, appVersions, collections, files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { QueryThread } from './collections/query-thread.ts';
import { dropQueries, getRowDb } from './collections/row-db.ts';
import { dropCollectionTable } from './collections/store.ts';

/**
 * Deletes an app and all its data. The app row goes first, so an interrupted deletion leaves at worst orphaned tables
 * and files, never a listed but broken app.
 */
export async function deleteApp(appId: string): Promise<void> {
  const owned = await db.select({ id: collections.id }).from(collections).where(eq(collections.appId, appId));
  const stored = await db
    .select({ path: files.path, thumbPath: files.thumbPath })
    .from(files)
    .where(eq(files.appId, appId));

  await atomicWrite(handle => [
    // Versions first: they reference the app's env specs with ON DELETE RESTRICT.
    handle.delete(appVersions).where(eq(appVersions.appId, appId)),
    handle.delete(apps).where(eq(apps.id, appId)),
  ]);

  await warnOnFailure('drop queries', () => dropQueries(appId));
  for (const { id } of owned) await warnOnFailure(`drop collection table ${id}`, () => dropTable(appId, id));
  const store = getPrivateObjectStore();
  for (const locator of stored.flatMap(({ path, thumbPath }) => [path, thumbPath])) {
    if (locator) await warnOnFailure(`objectStore.delete(${locator})`, async () => store.delete?.(locator));
  }
}

async function dropTable(appId: string, collectionId: string): Promise<void> {
  const rowDb = await getRowDb(appId, collectionId);
  const dropped = dropCollectionTable(rowDb, collectionId);
  // A large table is dropped while nobody else wants to write, which can take a minute.
  if (rowDb instanceof QueryThread) void warnOnFailure(`drop large table ${collectionId}`, () => dropped);
  else await dropped;
}

async function warnOnFailure(label: string, run: () => Promise<void>): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.warn(`[deleteApp] ${label} failed:`, error);
  }
}
