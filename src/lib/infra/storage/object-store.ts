// Bytes of files and assets, kept outside the database. A locator is all that callers remember of an object.
import { getKivoCloudflareEnv } from '../cloud-env.ts';
import { getContextObjectStore } from '../request-context.ts';
import { type BucketBinding, R2ObjectStore } from './r2-object-store.ts';

export interface StoredObject {
  /** The account that owns the app. */
  readonly tenantId: string;
  /** One or more segments, separated by slashes. */
  readonly objectId: string;
  readonly bytes: Uint8Array;
  readonly contentType?: string | undefined;
}

export interface ObjectStore {
  readonly kind: 'fs' | 'r2';
  put(object: StoredObject): Promise<{ locator: string }>;
  /** Fails when there is no such object. */
  get(locator: string): Promise<Uint8Array>;
  /** An object that is gone already is no error. */
  delete?(locator: string): Promise<void>;
}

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
