import { DEFAULT_SHARD } from './shard-config.ts';

/** Persists the mapping from app to shard. */
export interface ShardMappingStore {
  get(appId: string): Promise<string | undefined>;
  /** The first write wins. Returns the stored shard. */
  put(appId: string, shardId: string): Promise<string>;
  /** The number of apps on each shard. */
  counts(): Promise<ReadonlyMap<string, number>>;
  hasCollections(appId: string): Promise<boolean>;
}

/**
 * Resolves an app's shard, which is permanent. A new app goes to the assignable shard with the fewest apps. One that has
 * collections but no mapping is older than the shards, so its rows are on the default one.
 */
export class ShardRouter {
  readonly #shards: readonly string[];
  readonly #assignable: readonly string[];
  readonly #mappings: ShardMappingStore;

  constructor(shards: readonly string[], mappings: ShardMappingStore, assignable: readonly string[] = shards) {
    if (shards.length === 0) throw new Error('ShardRouter needs at least one shard');
    this.#shards = shards;
    this.#assignable = assignable.filter(shard => shards.includes(shard));
    this.#mappings = mappings;
  }

  async resolveShardId(appId: string): Promise<string> {
    const [only, ...more] = this.#shards as [string, ...string[]];
    if (more.length === 0) return only;
    const mapped = (await this.#mappings.get(appId)) ?? (await this.#mappings.put(appId, await this.#pick(appId)));
    if (!this.#shards.includes(mapped))
      throw new Error(`app '${appId}' is mapped to unknown shard '${mapped}'; refusing to remap`);
    return mapped;
  }

  async #pick(appId: string): Promise<string> {
    if (await this.#mappings.hasCollections(appId)) return DEFAULT_SHARD;
    return this.pickForNewApp(await this.#mappings.counts());
  }

  pickForNewApp(counts: ReadonlyMap<string, number>): string {
    const appsOn = (shard: string) => counts.get(shard) ?? 0;
    const [first, ...others] = this.#assignable;
    if (first === undefined) throw new Error('ShardRouter: no assignable shard available for a new app');
    return others.reduce((best, shard) => (appsOn(shard) < appsOn(best) ? shard : best), first);
  }
}
