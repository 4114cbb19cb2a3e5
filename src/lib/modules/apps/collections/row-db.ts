// The connection for one collection's rows.
import { sql } from 'drizzle-orm';
import type { Db } from '#infra/db/handle.ts';
import { getCollectionDb } from './collection-db.ts';
import { QueryThread } from './query-thread.ts';
import { collectionTable } from './store.ts';

export type RowDb = Db | QueryThread;

/** Reading this many small rows takes a few milliseconds. */
const MAX_ROWS_ON_HOST_THREAD = 2000;

const threads = new WeakMap<Db, Map<string, QueryThread>>();

/** A large collection is queried in a thread of its app, so that other apps needn't wait. */
export async function getRowDb(appId: string, collectionId: string): Promise<RowDb> {
  const collections = await getCollectionDb(appId);
  const { sharing } = collections;
  if (!sharing || (await lastRowId(collections, collectionId)) <= MAX_ROWS_ON_HOST_THREAD) return collections;
  const ofApps = threads.getOrInsertComputed(collections, () => new Map());
  return ofApps.getOrInsertComputed(appId, () => new QueryThread(sharing));
}

/** At least the number of rows, and found without counting them. */
async function lastRowId(collections: Db, collectionId: string): Promise<number> {
  const query = sql.raw(`SELECT max(rowid) AS last FROM ${collectionTable(collectionId)}`);
  const [row] = await collections.all<{ last: number | null }>(query);
  return row?.last ?? 0;
}
