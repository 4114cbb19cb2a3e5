import type { ObjectStore, StoredObject } from './stored-object.ts';

/** The part of an R2 bucket binding that we use. */
export interface BucketBinding {
  put(key: string, bytes: Uint8Array, options?: { httpMetadata: { contentType: string } }): Promise<unknown>;
  get(key: string): Promise<{ arrayBuffer(): Promise<ArrayBuffer> } | null>;
  delete(key: string): Promise<unknown>;
}

export class R2ObjectStore implements ObjectStore {
  readonly kind = 'r2';
  readonly #bucket: BucketBinding;

  constructor(bucket: BucketBinding) {
    this.#bucket = bucket;
  }

  async put({ tenantId, objectId, bytes, contentType }: StoredObject): Promise<{ locator: string }> {
    const locator = `${tenantId}/${objectId}`;
    // The bucket would store the whole buffer behind a view, so copy it. `slice` doesn't copy a `Buffer`.
    const copy = new Uint8Array(bytes);
    await this.#bucket.put(locator, copy, contentType ? { httpMetadata: { contentType } } : undefined);
    return { locator };
  }

  async get(locator: string): Promise<Uint8Array> {
    const object = await this.#bucket.get(locator);
    if (!object) throw new Error(`R2 object not found: ${locator}`);
    return new Uint8Array(await object.arrayBuffer());
  }

  async delete(locator: string): Promise<void> {
    await this.#bucket.delete(locator);
  }
}
