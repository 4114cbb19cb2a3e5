// Parses the shard list: comma-separated "shardId:BINDING_NAME" entries. A leading "!" marks a draining shard, which
// serves its existing apps but gets no new ones.

export const DEFAULT_SHARD = 'default';

export interface ShardTopology {
  /** Always with the default shard first. */
  readonly shards: readonly string[];
  /** The shards that may receive new apps. */
  readonly assignable: readonly string[];
  readonly bindingByShard: ReadonlyMap<string, string>;
}

export function parseShardTopology(list: string | undefined): ShardTopology {
  const bindingByShard = new Map<string, string>();
  const assignable: string[] = [];
  const entries = (list ?? '')
    .split(',')
    .map(entry => entry.trim())
    .filter(Boolean);
  for (const entry of entries) {
    const draining = entry.startsWith('!');
    const named = draining ? entry.slice(1) : entry;
    const colon = named.indexOf(':');
    if (colon < 1 || colon === named.length - 1)
      throw new Error(`invalid KIVO_APP_DATA_SHARDS entry '${entry}' (expected 'shardId:BINDING_NAME')`);
    const shard = named.slice(0, colon).trim();
    if (shard === DEFAULT_SHARD)
      throw new Error(`KIVO_APP_DATA_SHARDS may not redefine the reserved '${DEFAULT_SHARD}' shard`);
    if (bindingByShard.has(shard)) throw new Error(`duplicate shardId '${shard}' in KIVO_APP_DATA_SHARDS`);
    bindingByShard.set(shard, named.slice(colon + 1).trim());
    if (!draining) assignable.push(shard);
  }
  if (entries.length > 0 && assignable.length === 0)
    throw new Error('KIVO_APP_DATA_SHARDS configured but every shard is draining (!) — no shard can accept new apps');
  return {
    shards: [DEFAULT_SHARD, ...bindingByShard.keys()],
    assignable: entries.length > 0 ? assignable : [DEFAULT_SHARD],
    bindingByShard,
  };
}
