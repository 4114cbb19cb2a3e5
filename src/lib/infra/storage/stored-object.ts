export interface StoredObject {
  /** The account that owns the app. */
  readonly tenantId: string;
  /** One or more segments, separated by slashes. */
  readonly objectId: string;
  readonly bytes: Uint8Array;
  readonly contentType?: string | undefined;
}

/** Keeps bytes outside the database. A locator is all that callers remember of an object. */
export interface ObjectStore {
  readonly kind: 'fs' | 'r2';
  put(object: StoredObject): Promise<{ locator: string }>;
  /** Fails when there is no such object. */
  get(locator: string): Promise<Uint8Array>;
  /** An object that is gone already is no error. */
  delete?(locator: string): Promise<void>;
}
