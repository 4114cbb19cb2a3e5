// Files uploaded by an app's users or generated for them.
import { randomUUID } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';

export interface FileToSave {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
  readonly name: string;
  readonly mimeType: string | null;
  readonly bytes: Uint8Array;
}

export interface StoredFile {
  readonly id: string;
  readonly name: string;
  /**
   * In bytes, measured from the content itself and not stated by the caller.
   */
  readonly size: number;
  readonly mimeType: string | null;
}

/** Stores a file. The caller is responsible for checking the owner's storage cap. */
export async function saveFile({ tenantId, appId, name, mimeType, bytes }: FileToSave): Promise<StoredFile> {
  // The id is made here because it names both the stored object and the row.
  const stored = { id: randomUUID(), name, size: bytes.byteLength, mimeType };
  const object = { tenantId, objectId: stored.id, bytes, contentType: mimeType ?? undefined };
  // The object goes first: the row needs its locator, and a failed put leaves no row that points
  // to nothing.
  const { locator: path } = await getPrivateObjectStore().put(object);
  await db.insert(files).values({ ...stored, ownerId: tenantId, appId, path, createdAt: new Date() });
  return stored;
}

export interface LoadedFile {
  readonly bytes: Uint8Array;
  readonly name: string;
  readonly mimeType: string | null;
}

export interface FileRef {
  readonly tenantId: string;
  readonly appId: string;
  readonly fileId: string;
}

/**
 * Throws for an unknown file rather than returning null. Id, app and owner must all match, so
 * another app's file gives the same error as a missing one.
 */
export async function loadFileBytes({ tenantId, appId, fileId }: FileRef): Promise<LoadedFile> {
  const row = await db
    .select({ path: files.path, name: files.name, mimeType: files.mimeType })
    .from(files)
    .where(and(eq(files.id, fileId), eq(files.appId, appId), eq(files.ownerId, tenantId)))
    .get();
  if (!row) throw new Error(`File not found: ${fileId}`);
  // The locator is split off here, so callers get only the bytes, name and type.
  const { path, ...facts } = row;
  return { bytes: await getPrivateObjectStore().get(path), ...facts };
}
