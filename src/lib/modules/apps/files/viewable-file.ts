import { eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { apps, files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { type AssetContent, readAssetBytes } from '../assets/service.ts';

/** A file that the service generated for an app, such as an image. */
export type ServiceFile = Omit<AssetContent, 'size'>;

/** Fetches a file from the service; null if it doesn't exist there. */
export type FetchServiceFile = (appId: string, fileId: string) => Promise<ServiceFile | null>;

/** Reads a file that the app's pages may show. A file that only the service has is fetched once and cached locally. */
export async function readViewableFile(
  appId: string,
  fileId: string,
  fetchServiceFile?: FetchServiceFile,
): Promise<ServiceFile | null> {
  const row = await db
    .select({ appId: files.appId, deletedAt: files.deletedAt })
    .from(files)
    .where(eq(files.id, fileId))
    .get();
  if (row) return row.appId === appId && row.deletedAt === null ? readAssetBytes(fileId) : null;
  const fetched = await fetchServiceFile?.(appId, fileId);
  if (!fetched) return null;
  // Serve the file even if caching fails, such as on a full disk.
  await keep(appId, fileId, fetched).catch(error => console.warn(`[kivo-asset] keeping ${fileId} failed:`, error));
  return fetched;
}

async function keep(appId: string, id: string, { bytes, mimeType, name }: ServiceFile): Promise<void> {
  const app = await db.select({ ownerId: apps.ownerId }).from(apps).where(eq(apps.id, appId)).get();
  if (!app) return;
  const object = { tenantId: app.ownerId, objectId: id, bytes, contentType: mimeType ?? undefined };
  const { locator: path } = await getPrivateObjectStore().put(object);
  const now = new Date();
  const row = { id, appId, ownerId: app.ownerId, name, mimeType, size: bytes.byteLength, path, createdAt: now };
  // The service already counts the original, so mark the copy as superseded to exclude it from storage usage.
  await db
    .insert(files)
    .values({ ...row, supersededAt: now })
    .onConflictDoNothing();
}
