// The `collections` table: which collections an app has.
import { randomUUID } from 'node:crypto';
import { and, eq, sql } from 'drizzle-orm';
import { db, preparedOnce } from '#infra/db/db.ts';
import { collections } from '#infra/db/schema.ts';
import { getCollectionDb } from './collection-db.ts';
import { ensureCollectionTable } from './store.ts';

export type Collection = typeof collections.$inferSelect;

export interface AppScope {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
}

/** Every operation on a collection starts with this query. */
const lookup = preparedOnce(handle =>
  handle
    .select()
    .from(collections)
    .where(
      and(
        eq(collections.ownerId, sql.placeholder('tenantId')),
        eq(collections.appId, sql.placeholder('appId')),
        eq(collections.name, sql.placeholder('name')),
      ),
    )
    .prepare(),
);

export async function findCollection({ tenantId, appId }: AppScope, name: string): Promise<Collection | undefined> {
  return lookup().get({ tenantId, appId, name });
}

export async function collectionIdsOf(appId: string): Promise<string[]> {
  const rows = await db.select({ id: collections.id }).from(collections).where(eq(collections.appId, appId));
  return rows.map(({ id }) => id);
}

const TABLE_RE = /^c_([0-9a-f]{8})([0-9a-f]{4})([0-9a-f]{4})([0-9a-f]{4})([0-9a-f]{12})$/i;

/** The collections of removed apps that still have a table, because the host ended or the disk was full. */
export async function orphanedCollectionIds(): Promise<string[]> {
  const tables = await db.all<{ name: string }>(sql`SELECT name FROM sqlite_master
    WHERE type = 'table' AND name GLOB 'c_*' AND name NOT IN (SELECT 'c_' || replace(id, '-', '') FROM ${collections})`);
  return tables.flatMap(({ name }) => TABLE_RE.exec(name)?.slice(1).join('-') ?? []);
}

/** The row for a collection that doesn't exist yet. */
export const newCollection = ({ tenantId, appId }: AppScope, name: string) => ({
  id: randomUUID(),
  ownerId: tenantId,
  appId,
  name,
  schemaJson: {},
  createdAt: new Date(),
});

/** Creates the collection and its table if needed. If two calls race, both use the row that won. */
export async function ensureCollection(app: AppScope, name: string): Promise<Collection> {
  // Before the collection is recorded: an app that has one but no shard counts as older than the shards.
  const tables = await getCollectionDb(app.appId);
  let collection = await findCollection(app, name);
  if (!collection) {
    await db
      .insert(collections)
      .values(newCollection(app, name))
      .onConflictDoNothing({ target: [collections.appId, collections.name] });
    collection = await findCollection(app, name);
  }
  if (!collection) throw new Error(`collection '${name}' of app ${app.appId} belongs to another owner`);
  await ensureCollectionTable(tables, collection.id);
  return collection;
}
