/*
 * Remembers which shard each app is on, in the appShards table with an in-memory map in front. A
 * lookup tries the map first and queries the table on a miss. A write inserts and then looks up,
 * so both end up filling the same map.
 */
import { count, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { appShards, collections } from '#infra/db/schema.ts';
import type { ShardMappingStore } from './shard-router.ts';

/** Stores mappings in the platform database. They never change, so they are cached. */
export class D1ShardMappingStore implements ShardMappingStore {
  readonly #cache = new Map<string, string>();

  async get(appId: string): Promise<string | undefined> {
    const cached = this.#cache.get(appId);
    if (cached !== undefined) return cached;
    const row = await db.select().from(appShards).where(eq(appShards.appId, appId)).get();
    // A miss isn't cached, so a mapping that another instance inserts later is still found.
    if (row) this.#cache.set(appId, row.shardId);
    return row?.shardId;
  }

  async put(appId: string, shardId: string): Promise<string> {
    await db.insert(appShards).values({ appId, shardId, assignedAt: new Date() }).onConflictDoNothing();
    // If another caller inserted first, the conflict is ignored and this reads the winner's shard,
    // not the one passed in.
    const stored = await this.get(appId);
    if (stored === undefined) this.#cache.set(appId, shardId);
    return stored ?? shardId;
  }

  async counts(): Promise<ReadonlyMap<string, number>> {
    const rows = await db
      .select({ shardId: appShards.shardId, apps: count() })
      .from(appShards)
      .groupBy(appShards.shardId);
    return new Map(rows.map(row => [row.shardId, row.apps]));
  }

  async hasCollections(appId: string): Promise<boolean> {
    const found = db.select({ id: collections.id }).from(collections).where(eq(collections.appId, appId));
    return (await found.limit(1).get()) !== undefined;
  }
}
