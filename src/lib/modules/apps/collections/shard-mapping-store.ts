import { count, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { appShards } from '#infra/db/schema.ts';
import type { ShardMappingStore } from './shard-router.ts';

/** Stores mappings in the platform database. They never change, so they are cached. */
export class D1ShardMappingStore implements ShardMappingStore {
  readonly #known = new Map<string, string>();

  async get(appId: string): Promise<string | undefined> {
    const known = this.#known.get(appId);
    if (known !== undefined) return known;
    const row = await db.select().from(appShards).where(eq(appShards.appId, appId)).get();
    if (row) this.#known.set(appId, row.shardId);
    return row?.shardId;
  }

  async put(appId: string, shardId: string): Promise<string> {
    await db.insert(appShards).values({ appId, shardId, assignedAt: new Date() }).onConflictDoNothing();
    const stored = await this.get(appId);
    if (stored === undefined) this.#known.set(appId, shardId);
    return stored ?? shardId;
  }

  async counts(): Promise<ReadonlyMap<string, number>> {
    const rows = await db
      .select({ shardId: appShards.shardId, apps: count() })
      .from(appShards)
      .groupBy(appShards.shardId);
    return new Map(rows.map(row => [row.shardId, row.apps]));
  }
}
