// Where the bytes of files and assets are kept.
import { getKivoCloudflareEnv } from '../cloud-env.ts';
import { getContextObjectStore } from '../request-context.ts';
import { type BucketBinding, R2ObjectStore } from './r2-object-store.ts';
import type { ObjectStore } from './stored-object.ts';

let local: ObjectStore | undefined;

export function installLocalObjectStore(store: ObjectStore | undefined): void {
  local = store;
}
export const getLocalObjectStore = (): ObjectStore | undefined => local;

const bucketStores = new WeakMap<object, ObjectStore>();

/** The store in use: the request's own, else the cloud deployment's bucket, else the local one. */
export function getPrivateObjectStore(): ObjectStore {
  const store = getContextObjectStore() ?? cloudStore() ?? local;
  if (store) return store;
  throw new Error('Cloudflare R2 binding FILES is required; no local object store is installed');
}

function cloudStore(): ObjectStore | undefined {
  const bucket = getKivoCloudflareEnv()?.FILES;
  if (typeof bucket !== 'object' || bucket === null) return undefined;
  return bucketStores.getOrInsertComputed(bucket, () => new R2ObjectStore(bucket as BucketBinding));
}
