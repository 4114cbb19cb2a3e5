// Assets are files that an app references by name. Writing a name again supersedes the earlier file, which stays
// readable for published versions that reference it.
import { randomUUID } from 'node:crypto';
import { and, eq, isNull } from 'drizzle-orm';
import { atomicWrite, db } from '#infra/db/db.ts';
import { files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { assertMimeAllowed, assertSizeAllowed, assertStorageQuotaAfterAdd } from './quotas.ts';
import { generateThumbnail } from './thumbnail.ts';
import { type AssetMeta, type AssetScope, AssetServiceError } from './types.ts';

export interface AssetInput {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
  readonly scope: AssetScope;
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string | null;
  readonly label?: string | null;
  readonly description?: string | null;
}

const NAME_RE = /^[A-Za-z0-9][A-Za-z0-9._+-]{0,127}$/;

export const isValidAssetName = (name: string): boolean => NAME_RE.test(name) && name !== 'INDEX.md';

function assertNameValid(name: string): void {
  if (!isValidAssetName(name))
    throw new AssetServiceError('ASSET_NAME_INVALID', `Invalid asset name: ${JSON.stringify(name)}`);
}

/** Stores an asset, or throws an `AssetServiceError` before anything is stored. */
export async function writeAsset(input: AssetInput): Promise<{ meta: AssetMeta; warning?: string }> {
  const { tenantId, appId, scope, name, bytes, mimeType } = input;
  const size = bytes.byteLength;
  assertNameValid(name);
  await assertMimeAllowed(tenantId, scope, mimeType);
  await assertSizeAllowed(tenantId, size);
  const earlier = await getActiveAssetByName(appId, scope, name);
  await assertStorageQuotaAfterAdd(tenantId, size, earlier?.id);

  const id = randomUUID();
  const { path, thumbPath, discard } = await storeObjects(id, input);
  const createdAt = new Date();
  const row = {
    id,
    appId,
    scope,
    name,
    mimeType,
    size,
    label: input.label ?? null,
    description: input.description ?? null,
    createdAt,
  };
  try {
    await atomicWrite(handle => [
      // Supersede every active row: a concurrent write of this name may have finished since the lookup.
      handle
        .update(files)
        .set({ supersededAt: createdAt, supersededBy: id })
        .where(active(appId, scope, name)),
      handle.insert(files).values({ ...row, ownerId: tenantId, path, thumbPath }),
    ]);
  } catch (error) {
    await discard();
    throw error;
  }
  const meta = { ...row, createdAt: createdAt.getTime() };
  if (!earlier) return { meta };
  const kept = 'the previous version is preserved for any published builds that still reference it';
  return { meta, warning: `Asset "${name}" was overwritten; ${kept}.` };
}

async function storeObjects(id: string, { tenantId, bytes, mimeType }: AssetInput) {
  const store = getPrivateObjectStore();
  const objectId = `asset/${id}`;
  const { locator: path } = await store.put({ tenantId, objectId, bytes, contentType: mimeType ?? undefined });
  const thumbnail = await generateThumbnail(bytes, mimeType);
  const thumb = thumbnail && { tenantId, objectId: `${objectId}.thumb`, bytes: thumbnail, contentType: 'image/webp' };
  // Thumbnails are optional, so one that can't be stored doesn't fail the write.
  const thumbPath = thumb
    ? await store
        .put(thumb)
        .then(({ locator }) => locator)
        .catch(() => null)
    : null;
  const discard = async () => {
    const objects = thumbPath === null ? [path] : [path, thumbPath];
    await Promise.allSettled(objects.map(async locator => store.delete?.(locator)));
  };
  return { path, thumbPath, discard };
}

const active = (appId: string, scope: AssetScope, name: string) =>
  and(
    eq(files.appId, appId),
    eq(files.scope, scope),
    eq(files.name, name),
    isNull(files.deletedAt),
    isNull(files.supersededAt),
  );

export async function getActiveAssetByName(
  appId: string,
  scope: AssetScope,
  name: string,
): Promise<(AssetMeta & { readonly path: string }) | null> {
  const row = await db
    .select({
      id: files.id,
      appId: files.appId,
      scope: files.scope,
      name: files.name,
      mimeType: files.mimeType,
      size: files.size,
      label: files.label,
      description: files.description,
      createdAt: files.createdAt,
      path: files.path,
    })
    .from(files)
    .where(active(appId, scope, name))
    .get();
  return row ? { ...row, createdAt: row.createdAt.getTime() } : null;
}

export interface AssetContent {
  readonly bytes: Uint8Array;
  readonly mimeType: string | null;
  readonly size: number;
  readonly name: string;
}

/** Reads a file, including superseded and deleted ones. Returns null if there is no such file. */
export async function readAssetBytes(fileId: string): Promise<AssetContent | null> {
  const row = await db.select().from(files).where(eq(files.id, fileId)).get();
  if (!row) return null;
  const { path, mimeType, size, name } = row;
  return { bytes: await getPrivateObjectStore().get(path), mimeType, size, name };
}
