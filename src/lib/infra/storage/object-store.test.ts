/*
 * Runs the file store and the bucket store through the same life cycle, then checks which locators
 * the file store refuses and in which order `getPrivateObjectStore` picks a store. An in-memory
 * bucket takes the place of R2. The temporary root is new for each test, and the cloud environment
 * and local store are reset afterwards because they are shared by the whole process.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { installKivoCloudflareEnv } from '../cloud-env.ts';
import { runWithRequestContext } from '../request-context.ts';
import { FsObjectStore } from './fs-object-store.ts';
import { getPrivateObjectStore, installLocalObjectStore } from './object-store.ts';
import { type BucketBinding, R2ObjectStore } from './r2-object-store.ts';
import type { ObjectStore } from './stored-object.ts';

const bytes = new TextEncoder().encode('content');
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'kivo-store-'));
});
afterEach(() => {
  rmSync(root, { recursive: true });
  installKivoCloudflareEnv(undefined);
  installLocalObjectStore(undefined);
});

/**
 * Records the content type of each `put` in `types`, so that a test can check what the store
 * passed on.
 */
function bucket(): BucketBinding & { types: (string | undefined)[] } {
  const objects = new Map<string, Uint8Array>();
  const types: (string | undefined)[] = [];
  return {
    types,
    put: async (key, content, options) => {
      types.push(options?.httpMetadata.contentType);
      // Like a real bucket, store the whole buffer behind a view.
      objects.set(key, new Uint8Array(content.buffer as ArrayBuffer));
    },
    get: async key => {
      const found = objects.get(key);
      return found ? { arrayBuffer: async () => found.buffer as ArrayBuffer } : null;
    },
    delete: async key => objects.delete(key),
  };
}

test('an object is readable by its locator until it is deleted', async () => {
  const binding = bucket();
  for (const store of [new FsObjectStore(join(root, 'files')), new R2ObjectStore(binding)]) {
    // A view into a larger buffer, with a zero byte on either side. If the store gave the bucket
    // this view without copying it, the whole buffer would come back and the comparison with
    // "content" would fail.
    const view = Buffer.from([0, ...bytes, 0]).subarray(1, -1);
    const object = { tenantId: 'device-1', objectId: 'asset/7.thumb', bytes: view, contentType: 'image/webp' };
    const { locator } = await store.put(object);
    expect(locator).toBe('device-1/asset/7.thumb');
    expect(Buffer.from(await store.get(locator)).toString()).toBe('content');
    // Replacing seven bytes with two must leave no tail of the old content.
    await store.put({ ...object, bytes: new Uint8Array(2) });
    expect(await store.get(locator)).toHaveLength(2);
    await store.delete(locator);
    // The second delete finds nothing and must still resolve.
    await store.delete(locator);
    await expect(store.get(locator)).rejects.toThrow(/ENOENT|R2 object not found: device-1\/asset\/7.thumb/);
  }
  expect(binding.types).toEqual(['image/webp', 'image/webp']);
  // Deleting removes the file but keeps its folders, so the listing is empty instead of failing.
  expect(readdirSync(join(root, 'files/device-1/asset'))).toEqual([]);
});

test('no locator escapes the tenant folder', async () => {
  const store = new FsObjectStore(root);
  // The longest segment that is accepted: one first character and 199 more. One further `a` is
  // refused below.
  const long = 'a'.repeat(200);
  await store.put({ tenantId: 't', objectId: long, bytes });
  const refusals: [string, string][] = [
    ['t', 'malformed locator'],
    ['t/..', "invalid objectId '..'"],
    ['t//x', "invalid objectId ''"],
    ['../t/x', "invalid tenantId '..'"],
    ['t/.x', 'invalid objectId'],
    ['t/-x', 'invalid objectId'],
    ['a b/x', 'invalid tenantId'],
    ['t/a\\..\\b', 'invalid objectId'],
    [`t/${long}a`, 'invalid objectId'],
  ];
  for (const [locator, reason] of refusals) {
    await expect(store.get(locator)).rejects.toThrow(`fs-object-store: ${reason}`);
    await expect(store.delete(locator)).rejects.toThrow(`fs-object-store: ${reason}`);
  }
  // `put` has to check the tenant id before joining: as a locator, `t/u/x` would pass as tenant
  // `t` with object `u/x`.
  await expect(store.put({ tenantId: 't/u', objectId: 'x', bytes })).rejects.toThrow("invalid tenantId 't/u'");
  mkdirSync(join(root, 'other'));
  writeFileSync(join(root, 'other/secret'), 'secret');
  // Both links point to places inside the root, so the path's prefix looks right and only the
  // search for links along the path can refuse them.
  symlinkSync(join(root, 'other'), join(root, 't/linked'));
  symlinkSync(join(root, 'other/secret'), join(root, 't/file'));
  // In the last locator nothing exists below the link, but the link itself is found on the way
  // down.
  for (const locator of ['t/linked/secret', 't/file', 't/linked/new/file'])
    await expect(store.get(locator)).rejects.toThrow(`fs-object-store: locator escapes root '${locator}'`);
  await expect(store.put({ tenantId: 't', objectId: 'linked/new/file', bytes })).rejects.toThrow('escapes root');
  // The path is checked before folders are created, so the refused `put` left no `new` folder
  // behind the link.
  expect(readdirSync(join(root, 'other'))).toEqual(['secret']);
});

test('the request store takes precedence over the cloud bucket, and the bucket over the local store', async () => {
  const none = 'Cloudflare R2 binding FILES is required; no local object store is installed';
  expect(getPrivateObjectStore).toThrow(none);
  const local: ObjectStore = new FsObjectStore(root);
  const own: ObjectStore = new R2ObjectStore(bucket());
  installLocalObjectStore(local);
  expect(getPrivateObjectStore()).toBe(local);
  installKivoCloudflareEnv({ FILES: bucket() });
  expect(getPrivateObjectStore().kind).toBe('r2');
  // Stores are cached by binding object, so the same bucket gives the same instance.
  expect(getPrivateObjectStore()).toBe(getPrivateObjectStore());
  // The bucket is still installed here, so the request's store wins over both others.
  runWithRequestContext({ objectStore: own }, () => expect(getPrivateObjectStore()).toBe(own));
});
