// Selects the object store that holds the contents of files and assets.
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

/** The request's store, otherwise the cloud deployment's bucket, otherwise the local store. */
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
