import { eq } from 'drizzle-orm';
import { atomicWrite, db } from '#infra/db/db.ts';
import { apps, appVersions, files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { getCollectionDb } from './collections/collection-db.ts';
import { collectionIdsOf } from './collections/registry.ts';
import { dropCollectionTable } from './collections/store.ts';

/** What the database doesn't delete together with an app's row. */
export interface AppRemains {
  readonly appId: string;
  readonly collectionIds: readonly string[];
  /** In the object store. */
  readonly locators: readonly string[];
}

/**
 * Deletes an app and all its data. The app row goes first, so an interrupted deletion leaves at worst orphaned tables
 * and files, never a listed but broken app.
 */
export async function deleteApp(appId: string): Promise<void> {
  await deleteRemains(await deleteAppRow(appId));
}

export async function deleteAppRow(appId: string): Promise<AppRemains> {
  const collectionIds = await collectionIdsOf(appId);
  const stored = await db
    .select({ path: files.path, thumbPath: files.thumbPath })
    .from(files)
    .where(eq(files.appId, appId));
  await atomicWrite(handle => [
    // Versions first: they reference the app's env specs with ON DELETE RESTRICT.
    handle.delete(appVersions).where(eq(appVersions.appId, appId)),
    handle.delete(apps).where(eq(apps.id, appId)),
  ]);
  const locators = stored.flatMap(({ path, thumbPath }) => [path, thumbPath]).filter(locator => !!locator);
  return { appId, collectionIds, locators: locators as string[] };
}

/** Deletes the files first: the next start drops leftover tables, but not leftover files. */
export async function deleteRemains({ appId, collectionIds, locators }: AppRemains): Promise<void> {
  const store = getPrivateObjectStore();
  for (const locator of locators) {
    await warnOnFailure(`objectStore.delete(${locator})`, async () => store.delete?.(locator));
  }
  if (collectionIds.length === 0) return;
  const tables = await getCollectionDb(appId);
  for (const id of collectionIds) {
    await warnOnFailure(`drop collection table ${id}`, () => dropCollectionTable(tables, id));
  }
}

async function warnOnFailure(label: string, run: () => Promise<void>): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.warn(`[deleteApp] ${label} failed:`, error);
  }
}
