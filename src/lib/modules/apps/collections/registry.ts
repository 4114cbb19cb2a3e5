// The `collections` table: which collections an app has.
import { randomUUID } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { collections } from '#infra/db/schema.ts';
import { getCollectionDb } from './collection-db.ts';
import { ensureCollectionTable } from './store.ts';

export type Collection = typeof collections.$inferSelect;

export interface AppScope {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
}

export async function findCollection({ tenantId, appId }: AppScope, name: string): Promise<Collection | undefined> {
  return db
    .select()
    .from(collections)
    .where(and(eq(collections.ownerId, tenantId), eq(collections.appId, appId), eq(collections.name, name)))
    .get();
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
