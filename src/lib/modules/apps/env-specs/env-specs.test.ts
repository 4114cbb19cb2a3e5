/*
 * Checks which environment an app gets and when two specs share one stored row, on platform data
 * opened for each test. The tests go through getCurrentEnvSpec and upsertEnvSpec, so they cover
 * the choice by version, the fallback to the default and the hash that decides between reuse and a
 * new row.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { appVersions, envSpecs } from '#infra/db/schema.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { canonicalStringify, defaultEnvSpec, getCurrentEnvSpec, upsertEnvSpec } from './env-specs.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  data.close();
});

const addVersion = (versionNumber: number, envSpecId: string) =>
  db.insert(appVersions).values({
    id: `v${versionNumber}`,
    ownerId: 'ada',
    appId: 'app',
    versionNumber,
    spec: {},
    envSpecId,
    source: 'builder',
    createdAt: new Date(0),
  });

test('an app without versions gets the default environment, stored once', async () => {
  // Both calls can miss the lookup before either inserts; the loser must then read back the
  // winner's row.
  const [first, second] = await Promise.all([getCurrentEnvSpec('ada', 'app'), getCurrentEnvSpec('ada', 'app')]);
  expect(first.spec).toEqual(defaultEnvSpec());
  expect(second.row).toEqual(first.row);
  const hashed = '{"baseDigest":"cloudflare-sandbox-runner","setup":""}';
  expect(first.row.specHash).toBe(createHash('sha256').update(hashed).digest('hex'));

  vi.stubEnv('KIVO_BASE_DIGEST', 'x');
  expect((await getCurrentEnvSpec('ada', 'app')).spec.image.baseDigest).toBe('x');
  expect(await db.select().from(envSpecs)).toHaveLength(2);
});

test('the newest version chooses the environment, but not one of another owner', async () => {
  const { image, runtime } = defaultEnvSpec();
  // The setup differs from the default's, so this spec has another hash, and the fallback to the
  // default below can't find its row.
  const closed = { image: { ...image, setup: 'true' }, runtime: { ...runtime, network: { mode: 'none' } as const } };
  const own = await upsertEnvSpec({ tenantId: 'ada', appId: 'app', spec: closed });
  // Neither baseKey nor the runtime is hashed, so the stored row comes back with its network still
  // closed.
  const sameImage = { ...closed, image: { ...closed.image, baseKey: 'other' }, runtime };
  expect(await upsertEnvSpec({ tenantId: 'ada', appId: 'app', spec: sameImage })).toEqual(own);
  await addVersion(1, own.id);
  expect((await getCurrentEnvSpec('ada', 'app')).spec).toEqual(closed);

  await addApp('foreign', await addUser('bob'));
  const foreign = await upsertEnvSpec({ tenantId: 'bob', appId: 'foreign', spec: closed });
  // Version 2 is newer but points to bob's row, which the owner filter hides, so the app gets its
  // default and not version 1's environment.
  await addVersion(2, foreign.id);
  expect((await getCurrentEnvSpec('ada', 'app')).spec.runtime.network).toEqual({ mode: 'open' });
});

test('canonical JSON has sorted keys and no whitespace', () => {
  expect(canonicalStringify({ b: [1, { d: null, c: '"' }], a: true })).toBe('{"a":true,"b":[1,{"c":"\\"","d":null}]}');
});
