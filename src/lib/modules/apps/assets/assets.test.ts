/*
 * Exercises the asset service against a real database and object store that are opened anew for
 * each test. Most tests go through `writeAsset` and then look at the three places a write can
 * leave traces: the returned meta, the rows in `files` and the objects in the owner's folder.
 * Refused and failed writes are checked for leaving that folder empty.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { files } from '#infra/db/schema.ts';
import { isExpectedError } from '#infra/errors.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { isMimeAllowed } from './quotas.ts';
import { type AssetInput, getActiveAssetByName, readAssetBytes, writeAsset } from './service.ts';

const MiB = 1024 * 1024;
/**
 * A valid asset by default, so that each test names only the values it is about. Its app and
 * tenant are the ones that `beforeEach` adds.
 */
const asset = (values: Partial<AssetInput> = {}): AssetInput => ({
  tenantId: 'owner',
  appId: 'app',
  scope: 'app-asset',
  name: 'notes.txt',
  bytes: Buffer.from('one'),
  mimeType: 'text/plain',
  ...values,
});
const image = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#123456' } })
    .png()
    .toBuffer();

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('owner');
  await addApp('app', 'owner');
});
afterEach(() => data.close());

/**
 * The names of the owner's stored objects. The folder may not exist before something is stored,
 * which counts as empty.
 */
const objects = () => {
  const folder = join(data.folder, 'files/owner/asset');
  return existsSync(folder) ? readdirSync(folder) : [];
};

test('a name written again serves the new bytes and keeps the old ones', async () => {
  const first = await writeAsset(asset({ label: 'Notes' }));
  expect(first).toEqual({ meta: expect.objectContaining({ size: 3, label: 'Notes', description: null }) });
  const second = await writeAsset(asset({ bytes: Buffer.from('second') }));
  expect(second.warning).toBe(
    'Asset "notes.txt" was overwritten; the previous version is preserved for any published builds that still ' +
      'reference it.',
  );
  // The stored row has to give back the same values that the write returned, including `createdAt`
  // in milliseconds.
  expect(await getActiveAssetByName('app', 'app-asset', 'notes.txt')).toEqual({
    ...second.meta,
    path: `owner/asset/${second.meta.id}`,
  });
  // The first file is superseded by now, yet reading by id still finds its bytes.
  expect(String((await readAssetBytes(first.meta.id))?.bytes)).toBe('one');
  expect(await readAssetBytes('none')).toBeNull();
  // The same name in another scope is a different asset.
  expect(await getActiveAssetByName('app', 'builder-asset', 'notes.txt')).toBeNull();
});

test('concurrent writes leave exactly one active file', async () => {
  // The writes may all pass their checks before any of them has inserted its row, so each must
  // supersede whatever is active when its statements run.
  await Promise.all(['a', 'b', 'c'].map(text => writeAsset(asset({ bytes: Buffer.from(text) }))));
  const rows = await db.select().from(files);
  expect(rows.filter(row => row.supersededAt === null)).toHaveLength(1);
  // Superseded rows are kept, not deleted.
  expect(rows).toHaveLength(3);
});

test('a failed insert leaves no stored object behind', async () => {
  // The missing app is only noticed at the insert, after the bytes are stored. A picture is used
  // so that both the asset and its thumbnail have to be removed.
  await expect(writeAsset(asset({ appId: 'gone', bytes: await image(9, 9), mimeType: 'image/png' }))).rejects.toThrow(
    'FOREIGN KEY constraint failed',
  );
  expect(objects()).toEqual([]);
});

// `INDEX.md` fits the name pattern but is reserved, and 129 characters are one too many. A MIME
// type with parameters is refused because of its semicolon and space. An empty type is quoted as
// it is, which leaves two spaces in the message, while null becomes `(unknown)`.
test.each([
  ['.hidden', 'text/plain', 'Invalid asset name: ".hidden"'],
  ['my logo.png', 'text/plain', 'Invalid asset name: "my logo.png"'],
  ['a/b.png', 'text/plain', 'Invalid asset name: "a/b.png"'],
  ['INDEX.md', 'text/plain', 'Invalid asset name: "INDEX.md"'],
  ['a'.repeat(129), 'text/plain', 'Invalid asset name: "aaa'],
  ['a', 'text/plain; charset=utf-8', 'Mime type text/plain; charset=utf-8 is not allowed for scope app-asset'],
  ['a', '', 'Mime type  is not allowed for scope app-asset'],
  ['a', null, 'Mime type (unknown) is not allowed for scope app-asset'],
])('%j of type %j is refused before anything is stored', async (name, mimeType, message) => {
  const refusal = await writeAsset(asset({ name, mimeType })).catch((error: unknown) => error);
  expect(isExpectedError(refusal)).toBe(true);
  // The expected text is only the beginning, since the message for the long name goes on with all
  // of its 129 characters.
  expect((refusal as Error).message.startsWith(message)).toBe(true);
  expect(objects()).toEqual([]);
});

test('valid names and MIME types are accepted', async () => {
  // Only the exact spelling `INDEX.md` is reserved, so `index.md` passes, as does a name of
  // exactly 128 characters.
  for (const name of ['logo.png', 'notes+draft.txt', 'index.md', 'a'.repeat(128)]) await writeAsset(asset({ name }));
  // Case and outer spaces are ignored for the check, but the type is stored as it was given.
  expect((await writeAsset(asset({ mimeType: ' Video/MP4 ' }))).meta.mimeType).toBe(' Video/MP4 ');
  await expect(writeAsset(asset({ scope: 'legacy' }))).rejects.toThrow('not allowed for scope legacy');
  // Passing false for `anyType` tests the fixed lists, which `writeAsset` doesn't reach while
  // every type is allowed.
  expect(isMimeAllowed('builder-asset', 'application/zip', false)).toBe(true);
  expect(isMimeAllowed('app-asset', 'application/zip', false)).toBe(false);
});

test('an asset must fit the per-file limit and, net of the file it replaces, the storage cap', async () => {
  await expect(writeAsset(asset({ bytes: new Uint8Array(50 * MiB + 1) }))).rejects.toMatchObject({
    code: 'ASSET_TOO_LARGE',
    message: 'Asset exceeds per-file cap of 52428800 bytes (plan: free)',
  });
  // The second write replaces 50 MiB with 2 bytes less, so it fits only because the replaced size
  // is subtracted. `small` then fills those 2 bytes, and one more byte exceeds the cap.
  await writeAsset(asset({ bytes: new Uint8Array(50 * MiB) }));
  await writeAsset(asset({ bytes: new Uint8Array(50 * MiB - 2) }));
  await writeAsset(asset({ name: 'small', bytes: new Uint8Array(2) }));
  await expect(writeAsset(asset({ name: 'more', bytes: new Uint8Array(1) }))).rejects.toMatchObject({
    code: 'ASSET_QUOTA_EXCEEDED',
    details: { current: 50 * MiB, adding: 1, max: 50 * MiB },
    message: expect.stringContaining('Plan limit reached'),
  });
});

test('images get a thumbnail with the same aspect ratio', async () => {
  const thumbnail = async (bytes: Uint8Array, mimeType = 'image/png') => {
    const { meta } = await writeAsset(asset({ name: 'image', bytes, mimeType }));
    // The thumbnail's path isn't part of the returned meta, so it is read from the row.
    const row = (await db.select().from(files)).find(file => file.id === meta.id);
    if (!row?.thumbPath) return null;
    expect(row.thumbPath).toBe(`${row.path}.thumb`);
    const { format, width, height } = await sharp(await getPrivateObjectStore().get(row.thumbPath)).metadata();
    return [format, width, height];
  };
  // The longer edge shrinks from 1000 to 128 and the other by the same factor, from 500 to 64. The
  // 64 by 32 picture after it is already small enough and isn't enlarged.
  expect(await thumbnail(await image(1000, 500))).toEqual(['webp', 128, 64]);
  expect(await thumbnail(await image(64, 32), 'IMAGE/PNG')).toEqual(['webp', 64, 32]);
  expect(await thumbnail(Buffer.from('no picture'))).toBeNull();
  // A file of 200 KB could take up gigabytes of memory.
  expect(await thumbnail(await image(10_000, 6000))).toBeNull();
  // Whatever type it claims to have, drawing one may take minutes.
  expect(await thumbnail(Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'))).toBeNull();
  const put = vi.spyOn(getPrivateObjectStore(), 'put');
  // The first `put` is for the asset and the second for its thumbnail. Only the latter fails, so
  // the write succeeds without a thumbnail.
  put.mockImplementationOnce(async () => ({ locator: 'owner/asset/x' })).mockRejectedValueOnce(new Error('disk full'));
  expect(await thumbnail(await image(9, 9))).toBeNull();
});
