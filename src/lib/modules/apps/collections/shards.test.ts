/*
 * Checks how apps are spread over shards, from parsing the configured list to the database that
 * holds an app's tables. The router tests pass shards in directly, while the last test goes
 * through the environment and looks at where tables really appear. Each test starts with four
 * apps, and the environment is reset afterwards so that no shard list leaks into the next one.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { installKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { activeDb, db } from '#infra/db/db.ts';
import { appShards } from '#infra/db/schema.ts';
import { openD1Database } from '#test/fakes/d1-database.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { getCollectionDb } from './collection-db.ts';
import { ensureCollection } from './registry.ts';
import { parseShardTopology } from './shard-config.ts';
import { D1ShardMappingStore } from './shard-mapping-store.ts';
import { ShardRouter } from './shard-router.ts';
import { collectionTable } from './store.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('owner');
  for (const id of ['a', 'b', 'c', 'd']) await addApp(id, 'owner');
});
afterEach(() => {
  installKivoCloudflareEnv(undefined);
  data.close();
});

// Blank entries count as no list. The first colon splits an entry, so 's1 : DB:1' is shard s1, and
// the draining s2 is listed but not assignable.
test.each([
  [undefined, ['default'], ['default']],
  [' , ', ['default'], ['default']],
  ['s1:DB_S1', ['default', 's1'], ['s1']],
  ['s1 : DB:1, !s2:DB_S2', ['default', 's1', 's2'], ['s1']],
])('the list %j parses into its shards and assignable shards', (list, shards, assignable) => {
  expect(parseShardTopology(list)).toMatchObject({ shards, assignable });
});

// The "!" is cut off before the duplicate check, so 's1' and '!s1' clash.
test.each([
  ['!s1:DB_S1', 'every shard is draining'],
  ['s1', "invalid KIVO_APP_DATA_SHARDS entry 's1' (expected 'shardId:BINDING_NAME')"],
  ['a:A,s1:', "invalid KIVO_APP_DATA_SHARDS entry 's1:'"],
  [':DB', "invalid KIVO_APP_DATA_SHARDS entry ':DB'"],
  ['default:DB', "may not redefine the reserved 'default' shard"],
  ['s1:A,!s1:B', "duplicate shardId 's1'"],
])('the list %j is refused', (list, reason) => {
  expect(() => parseShardTopology(list)).toThrow(reason);
});

test('a new app goes to the emptiest shard and stays there', async () => {
  // Each call gets an empty cache, so a repeated answer must come from the table.
  const router = () => new ShardRouter(['default', 's1', 's2'], new D1ShardMappingStore(), ['s1', 's2']);
  expect(await router().resolveShardId('a')).toBe('s1');
  expect(await router().resolveShardId('b')).toBe('s2');
  // Both shards have one app by now, and a tie goes to the one listed first.
  expect(await router().resolveShardId('c')).toBe('s1');
  expect(await router().resolveShardId('a')).toBe('s1');
  const store = new D1ShardMappingStore();
  // Two stores race with separate caches; the later insert is ignored and both report s2.
  expect(await Promise.all([store.put('d', 's2'), new D1ShardMappingStore().put('d', 's1')])).toEqual(['s2', 's2']);
  const shrunk = new ShardRouter(['default', 's1'], store);
  await expect(shrunk.resolveShardId('b')).rejects.toThrow(
    "app 'b' is mapped to unknown shard 's2'; refusing to remap",
  );
  expect(() => new ShardRouter([], store)).toThrow('at least one shard');
});

test('the first shard gets the new apps, and those with collections stay where they are', async () => {
  const add = (appId: string, name: string) => ensureCollection({ tenantId: 'owner', appId }, name);
  await add('a', 'notes');
  expect(await db.select().from(appShards)).toEqual([]);
  const shard = openD1Database();
  installKivoCloudflareEnv({ KIVO_APP_DATA_SHARDS: 's1:DB_S1', DB_S1: shard });
  await add('a', 'tags');
  // App a has collections but no mapping, so it stays on the default shard; b has neither and goes
  // to s1.
  const added = [await add('b', 'notes'), await add('b', 'tags')];
  expect(await getCollectionDb('a')).toBe(activeDb());
  expect(shard.collectionTables()).toEqual(added.map(({ id }) => collectionTable(id)));
  // The list still names s1 but its binding is gone: b must fail, not fall back to another
  // database.
  installKivoCloudflareEnv({ KIVO_APP_DATA_SHARDS: 's1:DB_S1' });
  await expect(getCollectionDb('b')).rejects.toThrow("D1 binding 'DB_S1' is not present on the Worker env");
});
