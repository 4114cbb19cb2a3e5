import { eq } from 'drizzle-orm';
import { atomicWrite, db } from '#infra/db/db.ts';
import { apps, appVersions, collections, files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { getCollectionDb } from './collections/collection-db.ts';
import { dropCollectionTable } from './collections/store.ts';

/**
 * Removes an app and all that was kept for it. The app itself goes first: a removal that is cut short leaves at worst
 * tables and files that nothing refers to, never an app that is listed and broken.
 */
export async function deleteApp(appId: string): Promise<void> {
  const owned = await db.select({ id: collections.id }).from(collections).where(eq(collections.appId, appId));
  const stored = await db
    .select({ path: files.path, thumbPath: files.thumbPath })
    .from(files)
    .where(eq(files.appId, appId));
  const collectionDb = owned.length > 0 ? await getCollectionDb(appId) : undefined;

  await atomicWrite(handle => [
    // A version holds on to its environment, which goes with the app.
    handle.delete(appVersions).where(eq(appVersions.appId, appId)),
    handle.delete(apps).where(eq(apps.id, appId)),
  ]);

  if (collectionDb)
    for (const { id } of owned)
      await warnOnFailure(`drop collection table ${id}`, () => dropCollectionTable(collectionDb, id));
  const store = getPrivateObjectStore();
  for (const locator of stored.flatMap(({ path, thumbPath }) => [path, thumbPath])) {
    if (locator) await warnOnFailure(`objectStore.delete(${locator})`, async () => store.delete?.(locator));
  }
}

async function warnOnFailure(what: string, run: () => Promise<void>): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.warn(`[deleteApp] ${what} failed:`, error);
  }
}
