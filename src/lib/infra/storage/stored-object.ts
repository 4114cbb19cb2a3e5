export interface StoredObject {
  /** The account that owns the app. */
  readonly tenantId: string;
  /** One or more segments, separated by slashes. */
  readonly objectId: string;
  readonly bytes: Uint8Array;
  readonly contentType?: string | undefined;
}

/** Blob storage outside the database. Callers persist only the locator. */
export interface ObjectStore {
  readonly kind: 'fs' | 'r2';
  put(object: StoredObject): Promise<{ locator: string }>;
  /** Rejects if the object doesn't exist. */
  get(locator: string): Promise<Uint8Array>;
  /** Deleting a missing object is not an error. */
  delete?(locator: string): Promise<void>;
}
