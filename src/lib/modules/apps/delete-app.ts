import { eq } from 'drizzle-orm';
import { activeDb, atomicWrite, db } from '#infra/db/db.ts';
import { apps, appVersions, files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { getCollectionDb } from './collections/collection-db.ts';
import { collectionIdsOf } from './collections/registry.ts';
import { dropCollectionTable, dropTableSql } from './collections/store.ts';

/** The tables that the database doesn't drop together with an app's row. */
export interface AppTables {
  readonly appId: string;
  readonly collectionIds: readonly string[];
}

/**
 * Deletes an app and all its data. The app row goes first, so an interrupted deletion leaves at worst orphaned tables
 * and files, never a listed but broken app.
 */
export async function deleteApp(appId: string): Promise<void> {
  const hasTables = (await collectionIdsOf(appId)).length > 0;
  // Which shard they are on is deleted with the app's row.
  const database = hasTables ? await getCollectionDb(appId) : undefined;
  await dropTables(await deleteAllButTables(appId), database);
}

/**
 * Dropping large tables takes long. If the host ends before that, its next start drops them. Files that are left by then
 * are only deleted with another app: `heir`, which owns them until this function has deleted both.
 */
export async function deleteAllButTables(appId: string, heir?: string): Promise<AppTables> {
  const collectionIds = await collectionIdsOf(appId);
  const stored = await db
    .select({ path: files.path, thumbPath: files.thumbPath })
    .from(files)
    .where(eq(files.appId, appId));
  await atomicWrite(handle => [
    ...(heir ? [handle.update(files).set({ appId: heir }).where(eq(files.appId, appId))] : []),
    // Versions first: they reference the app's env specs with ON DELETE RESTRICT.
    handle.delete(appVersions).where(eq(appVersions.appId, appId)),
    handle.delete(apps).where(eq(apps.id, appId)),
  ]);
  const store = getPrivateObjectStore();
  for (const locator of stored.flatMap(({ path, thumbPath }) => [path, thumbPath])) {
    if (locator) await warnOnFailure(`objectStore.delete(${locator})`, async () => store.delete?.(locator));
  }
  if (heir) await warnOnFailure(`delete ${heir}`, async () => void (await db.delete(apps).where(eq(apps.id, heir))));
  return { appId, collectionIds };
}

export async function dropTables({ collectionIds }: AppTables, database = activeDb()): Promise<void> {
  for (const id of collectionIds) {
    await warnOnFailure(`drop collection table ${id}`, () => dropCollectionTable(database, id));
  }
}

/**
 * For the device, where all apps' tables are in one database. After each change of its schema, all other connections read
 * that again: while 300 tables were dropped one by one, other apps couldn't read.
 */
export async function dropTablesAtOnce(tables: AppTables): Promise<void> {
  try {
    await atomicWrite(handle => tables.collectionIds.map(id => ({ run: () => handle.run(dropTableSql(id)) })));
  } catch {
    // A damaged table mustn't keep the others.
    await dropTables(tables);
  }
}

async function warnOnFailure(label: string, run: () => Promise<void>): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.warn(`[deleteApp] ${label} failed:`, error);
  }
}
