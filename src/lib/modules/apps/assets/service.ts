// Assets are files that an app references by name. Writing a name again supersedes the earlier file, which stays
// readable for published versions that reference it.
import { randomUUID } from 'node:crypto';
import { and, eq, isNull } from 'drizzle-orm';
import { atomicWrite, db } from '#infra/db/db.ts';
import type { Db, Statement } from '#infra/db/handle.ts';
import { files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { assertMimeAllowed, assertSizeAllowed, assertStorageQuotaAfterAdd } from './quotas.ts';
import { generateThumbnail } from './thumbnail.ts';
import { type AssetMeta, type AssetScope, AssetServiceError } from './types.ts';

/**
 * Where assets are written. The tenant is stored as the files' owner, and the size and storage
 * limits are checked for that user.
 */
export interface AssetOwner {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
  readonly scope: AssetScope;
}

export interface AssetFile {
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string | null;
  readonly label?: string | null;
  readonly description?: string | null;
}

export interface AssetInput extends AssetOwner, AssetFile {}

/** Assets whose bytes are stored, but which the app has only once `statements` have run. */
export interface StagedAssets {
  /**
   * In the order of the assets passed in.
   */
  readonly metas: readonly AssetMeta[];
  /**
   * Builds the statements on the given handle, so the caller decides when they run and can combine
   * them with others.
   */
  readonly statements: (handle: Db) => Statement[];
  /** Deletes the stored bytes. */
  readonly discard: () => Promise<void>;
}

/**
 * One to 128 characters, starting with a letter or digit. Slashes and spaces don't match, nor does
 * a leading dot.
 */
const NAME_RE = /^[A-Za-z0-9][A-Za-z0-9._+-]{0,127}$/;

export const isValidAssetName = (name: string): boolean => NAME_RE.test(name) && name !== 'INDEX.md';

function assertNameValid(name: string): void {
  if (!isValidAssetName(name))
    throw new AssetServiceError('ASSET_NAME_INVALID', `Invalid asset name: ${JSON.stringify(name)}`);
}

/** Stores an asset, or throws an `AssetServiceError` before anything is stored. */
export async function writeAsset(input: AssetInput): Promise<{ meta: AssetMeta; warning?: string }> {
  const { appId, scope, name } = input;
  const { metas, statements, discard } = await stageAssets(input, [input]);
  // Has to be read before the statements run, because afterwards the active file is the new one.
  // It only decides whether to warn; what gets superseded is settled by the statements themselves.
  const earlier = await getActiveAssetByName(appId, scope, name);
  try {
    await atomicWrite(statements);
  } catch (error) {
    // The bytes were stored during staging, and without their rows nothing would refer to them.
    await discard();
    throw error;
  }
  // One asset was staged, so there is exactly one meta.
  const [meta] = metas as [AssetMeta];
  if (!earlier) return { meta };
  const kept = 'the previous version is preserved for any published builds that still reference it';
  return { meta, warning: `Asset "${name}" was overwritten; ${kept}.` };
}

/** Checks all assets, then stores their bytes. Throws an `AssetServiceError` before anything is stored. */
export async function stageAssets(owner: AssetOwner, assets: readonly AssetFile[]): Promise<StagedAssets> {
  // Nothing is stored until every asset has passed, so one bad asset refuses the whole batch
  // without any cleanup.
  await assertAllowed(owner, assets);
  const { tenantId, appId, scope } = owner;
  // Shared by the whole batch, and also the time at which the replaced files count as superseded.
  const createdAt = new Date();
  const metas: AssetMeta[] = [];
  const rows: (typeof files.$inferInsert)[] = [];
  // Looks at `rows` when called, so it covers the assets stored so far if the loop fails halfway.
  // Failed deletions are ignored, which keeps them from hiding the error that led here, and a
  // store without `delete` is left as it is.
  const discard = async () => {
    const store = getPrivateObjectStore();
    const objects = rows.flatMap(({ path, thumbPath }) => (thumbPath ? [path, thumbPath] : [path]));
    await Promise.allSettled(objects.map(async locator => store.delete?.(locator)));
  };
  try {
    for (const { name, bytes, mimeType, label = null, description = null } of assets) {
      const id = randomUUID();
      const meta = { id, appId, scope, name, mimeType, size: bytes.byteLength, label, description };
      // The row is added only once the objects are stored, because it needs their paths.
      rows.push({ ...meta, createdAt, ownerId: tenantId, ...(await storeObjects(tenantId, id, bytes, mimeType)) });
      metas.push({ ...meta, createdAt: createdAt.getTime() });
    }
  } catch (error) {
    await discard();
    throw error;
  }
  // For each row the update must come before the insert, or the new row would be active already
  // and supersede itself. If a batch holds a name twice, the second update supersedes the first
  // row, which leaves the last one active.
  const statements = (handle: Db) =>
    rows.flatMap(row => [
      // Supersede every active row: a concurrent write of this name may have finished since the check.
      handle
        .update(files)
        .set({ supersededAt: createdAt, supersededBy: row.id })
        .where(active(appId, scope, row.name)),
      handle.insert(files).values(row),
    ]);
  return { metas, statements, discard };
}

/**
 * Name, type and size are checked for each asset, but the storage cap for the sum. With 10 bytes
 * left, two new assets of 6 bytes would each fit alone, yet together they are refused.
 */
async function assertAllowed({ tenantId, appId, scope }: AssetOwner, assets: readonly AssetFile[]): Promise<void> {
  let added = 0;
  let replaced = 0;
  for (const { name, bytes, mimeType } of assets) {
    assertNameValid(name);
    await assertMimeAllowed(tenantId, scope, mimeType);
    await assertSizeAllowed(tenantId, bytes.byteLength);
    added += bytes.byteLength;
    // A name that isn't in use yet replaces nothing and counts as 0.
    replaced += (await getActiveAssetByName(appId, scope, name))?.size ?? 0;
  }
  // An empty batch adds nothing, so it passes even for an owner who is already over the cap.
  if (assets.length > 0) await assertStorageQuotaAfterAdd(tenantId, added, replaced);
}

async function storeObjects(tenantId: string, id: string, bytes: Uint8Array, mimeType: string | null) {
  const store = getPrivateObjectStore();
  // The path contains the new file's id and not its name, so writing a name again leaves the
  // earlier object untouched.
  const objectId = `asset/${id}`;
  // Unlike the thumbnail below, the asset itself must be stored: a failure here passes to the
  // caller.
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
  return { path, thumbPath };
}

/**
 * Matches files that are neither deleted nor superseded. The lookup and the superseding update
 * share this condition, so they agree on which file is current.
 */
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
  // The database returns a `Date`, while `AssetMeta` holds epoch milliseconds.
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
  // Goes by id and doesn't ask for an active row, which is what keeps replaced files readable.
  const row = await db.select().from(files).where(eq(files.id, fileId)).get();
  if (!row) return null;
  const { path, mimeType, size, name } = row;
  return { bytes: await getPrivateObjectStore().get(path), mimeType, size, name };
}
