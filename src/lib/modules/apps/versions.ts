/*
 * Finds the version row with the highest number for an app, matching both owner and app id, so an
 * app id paired with another owner's id gives null.
 */
import { and, desc, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { appVersions } from '#infra/db/schema.ts';

export type AppVersion = typeof appVersions.$inferSelect;

/** The newest version of an app, published or not. */
export async function getCurrentVersion(tenantId: string, appId: string): Promise<AppVersion | null> {
  const newest = db
    .select()
    .from(appVersions)
    .where(and(eq(appVersions.ownerId, tenantId), eq(appVersions.appId, appId)))
    .orderBy(desc(appVersions.versionNumber))
    .limit(1);
  return (await newest.get()) ?? null;
}
