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
  let collection = await findCollection(app, name);
  if (!collection) {
    await db
      .insert(collections)
      .values(newCollection(app, name))
      .onConflictDoNothing({ target: [collections.appId, collections.name] });
    collection = await findCollection(app, name);
  }
  if (!collection) throw new Error(`collection '${name}' of app ${app.appId} belongs to another owner`);
  await ensureCollectionTable(await getCollectionDb(app.appId), collection.id);
  return collection;
}
