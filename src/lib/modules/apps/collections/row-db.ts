// The connection for one collection's rows.
import { sql } from 'drizzle-orm';
import type { Db } from '#infra/db/handle.ts';
import { getCollectionDb } from './collection-db.ts';
import { QueryThread } from './query-thread.ts';
import { collectionTable } from './store.ts';

export type RowDb = Db | QueryThread;

/** Reading this much takes a few milliseconds. */
const MAX_ROWS_ON_HOST_THREAD = 2000;
const MAX_BYTES_ON_HOST_THREAD = 4_000_000;

const threads = new WeakMap<Db, Map<string, QueryThread>>();

/** A large collection is queried in a thread of its app, so that other apps needn't wait. */
export async function getRowDb(appId: string, collectionId: string): Promise<RowDb> {
  const collections = await getCollectionDb(appId);
  const { sharing } = collections;
  // If this fails, such as for an app that is being removed, the query itself reports the error.
  if (!sharing || !(await isLarge(collections, collectionId).catch(() => false))) return collections;
  const ofApps = threads.getOrInsertComputed(collections, () => new Map());
  return ofApps.getOrInsertComputed(appId, () => new QueryThread(sharing));
}

/** Drops the waiting queries of an app that is being removed. Its next one gets a new thread. */
export async function dropQueries(appId: string): Promise<void> {
  const ofApps = threads.get(await getCollectionDb(appId));
  ofApps?.get(appId)?.close();
  ofApps?.delete(appId);
}

/** The last row's id is at least the number of rows. Finding it and the rows' sizes takes no reading of their data. */
async function isLarge(collections: Db, collectionId: string): Promise<boolean> {
  const table = collectionTable(collectionId);
  const query = sql.raw(`SELECT CASE WHEN (SELECT max(rowid) FROM ${table}) > ${MAX_ROWS_ON_HOST_THREAD} THEN 1
    ELSE (SELECT total(octet_length(data)) > ${MAX_BYTES_ON_HOST_THREAD} FROM ${table}) END AS isLarge`);
  const [row] = await collections.all<{ isLarge: number }>(query);
  return row?.isLarge === 1;
}
