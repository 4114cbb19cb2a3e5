// Which database holds an app's collection tables. The desktop has one for all; a cloud deployment may have several.
import { getKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { activeDb, handleFor } from '#infra/db/db.ts';
import type { Db } from '#infra/db/handle.ts';
import { getContextEnv } from '#infra/request-context.ts';
import { DEFAULT_SHARD, parseShardTopology, type ShardTopology } from './shard-config.ts';
import { D1ShardMappingStore } from './shard-mapping-store.ts';
import { ShardRouter } from './shard-router.ts';

/**
 * A shard list together with what was derived from it.
 */
interface Sharding {
  readonly list: string | undefined;
  readonly topology: ShardTopology;
  readonly router: ShardRouter;
}

const mappings = new D1ShardMappingStore();
let current: Sharding | undefined;

/**
 * Keeps the router for as long as the list stays the same, an undefined list included. A different
 * list replaces topology and router together, so the two never come from different lists.
 */
function shardRouterFor(list: string | undefined): Sharding {
  if (current && current.list === list) return current;
  const topology = parseShardTopology(list);
  current = { list, topology, router: new ShardRouter(topology.shards, mappings, topology.assignable) };
  return current;
}

export async function getCollectionDb(appId: string): Promise<Db> {
  const env = getContextEnv() ?? getKivoCloudflareEnv() ?? {};
  const list = env.KIVO_APP_DATA_SHARDS;
  // A list in the request's or the Cloudflare environment takes precedence. The process
  // environment is used only when that value isn't a string, so an empty string there still
  // counts.
  const { topology, router } = shardRouterFor(typeof list === 'string' ? list : process.env.KIVO_APP_DATA_SHARDS);
  const shard = await router.resolveShardId(appId);
  if (shard === DEFAULT_SHARD) return activeDb();
  // An app can be mapped to a shard that the current list doesn't name. That is an error, since
  // falling back to the default database would look for its collections in the wrong place.
  const name = topology.bindingByShard.get(shard);
  if (!name) throw new Error(`shard '${shard}' (app ${appId}) has no binding in KIVO_APP_DATA_SHARDS`);
  return dbForBinding(env[name], name);
}

export function dbForBinding(binding: unknown, name: string): Db {
  if (typeof binding !== 'object' || binding === null)
    throw new Error(`D1 binding '${name}' is not present on the Worker env`);
  return handleFor(binding);
}
