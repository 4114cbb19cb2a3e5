import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { files } from '#infra/db/schema.ts';
import { getPrivateObjectStore } from '#infra/storage/object-store.ts';
import { writeAsset } from '#modules/apps/assets/service.ts';
import { getStorageUsageBytes } from '#modules/billing/storage-cap.ts';
import type { SchemeHandler } from '#rarezaz/shell/desktop-shell.ts';
import { RecordingPage } from '#test/fakes/shell/recording-window.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { assetHandler } from './asset-protocol.ts';
import { PageAccess } from './page-access.ts';

let data: ReturnType<typeof openPlatformData>;
let handler: SchemeHandler;
const fromService = vi.fn();
beforeEach(async () => {
  data = openPlatformData();
  await addUser('owner');
  await addApp('my app', 'owner');
  await addApp('other', 'owner');
  fromService.mockReset().mockResolvedValue(null);
  handler = assetHandler(new PageAccess(), fromService);
});
afterEach(() => data.close());

async function get(address: string) {
  const { status, body, headers } = await handler({ url: `kivo-asset://${address}`, page: new RecordingPage() });
  return { status, text: Buffer.from(body as Uint8Array).toString(), headers };
}

const asset = {
  tenantId: 'owner',
  appId: 'my app',
  scope: 'app-asset',
  name: 'page.html',
  mimeType: 'text/html',
} as const;

test('serves the app’s current asset by name', async () => {
  await writeAsset({ ...asset, bytes: Buffer.from('one') });
  await writeAsset({ ...asset, bytes: Buffer.from('second') });
  for (const address of ['app/my%20app/page.html', 'app/my%20app/page.html?v=1'])
    expect(await get(address)).toEqual({
      status: 200,
      text: 'second',
      headers: {
        'Content-Type': 'text/html',
        'Content-Length': '6',
        'Cache-Control': 'private, max-age=3600',
        'X-Content-Type-Options': 'nosniff',
        'Content-Security-Policy': 'sandbox',
      },
    });
  const download = await get("app/my%20app/page.html?filename=r%C3%A9sum%C3%A9's%0A.html");
  expect(download.headers).toMatchObject({
    'Content-Disposition': "attachment; filename*=UTF-8''r%C3%A9sum%C3%A9%27s%0A.html",
  });
});

test('responds 404 for missing files and 500 for errors', async () => {
  await writeAsset({ ...asset, bytes: Buffer.from('one') });
  for (const address of [
    'app/other/page.html',
    'app/my%20app',
    'app/my%20app/a/page.html',
    'constructor/my%20app/page.html',
    'app/',
  ])
    expect(await get(address)).toMatchObject({ status: 404, text: 'not found' });
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  rmSync(join(data.folder, 'files'), { recursive: true });
  for (const address of ['app/my%20app/page.html', 'app/my%20app/%zz'])
    expect(await get(address)).toMatchObject({ status: 500, text: 'error' });
  expect(log.mock.calls.map(([scope]) => scope)).toEqual(['[kivo-asset]', '[kivo-asset]']);
  log.mockRestore();
});

test("an app's uploads are served by their id, to that app only", async () => {
  const { locator: path } = await getPrivateObjectStore().put({
    tenantId: 'owner',
    objectId: 'f',
    bytes: Buffer.from('up'),
  });
  const row = { ownerId: 'owner', appId: 'my app', name: 'f', size: 2, path, createdAt: new Date(0) };
  await db.insert(files).values({ id: 'f', mimeType: 'text/plain\r\nSet-Cookie: a=b', ...row });
  expect(await get('file/my%20app/f')).toMatchObject({
    status: 200,
    text: 'up',
    headers: { 'Content-Type': 'application/octet-stream', 'Content-Security-Policy': 'sandbox' },
  });
  expect((await get('file/other/f')).status).toBe(404);
  await db
    .update(files)
    .set({ deletedAt: new Date(0) })
    .where(eq(files.id, 'f'));
  expect((await get('file/my%20app/f')).status).toBe(404);
  expect(fromService).not.toHaveBeenCalled();
});

test('a remote file is fetched once and does not count toward the storage cap', async () => {
  expect((await get('file/my%20app/picture')).status).toBe(404);
  fromService.mockResolvedValue({ bytes: Buffer.from('png'), mimeType: 'image/png', name: 'ai-image-1.png' });
  fromService.mockClear();
  for (let time = 0; time < 2; time++)
    expect(await get('file/my%20app/picture')).toMatchObject({ text: 'png', headers: { 'Content-Type': 'image/png' } });
  expect(fromService.mock.calls).toEqual([['my app', 'picture']]);
  expect(await getStorageUsageBytes('owner')).toBe(0);
});
