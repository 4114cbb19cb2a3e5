import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CloudService } from '#demo-service/cloud-service.ts';
import { db } from '#infra/db/db.ts';
import { apps } from '#infra/db/schema.ts';
import { writeAsset } from '#modules/apps/assets/service.ts';
import { LaunchRequests } from '#rarezaz/main/startup/launch-requests.ts';
import { startHost } from '#rarezaz/main/startup/start-host.ts';
import { ASSET_PROTOCOL } from '#rarezaz/shared/product.ts';
import { appSpec } from '../support/data/platform-data.ts';
import { type HeadlessShell, headlessShell } from '../support/host/headless-shell.ts';

let host: HeadlessShell;
let service: CloudService;
let downloads: string;

/** Runs in the page of the launchpad. */
const run = (body: string) => host.shell.allWindows[0]?.page.executeScript(`(async () => { ${body} })()`);

beforeAll(async () => {
  service = await CloudService.start();
  const argv = ['kivo://install/one', 'kivo://install/another', 'broken.kivoapp'];
  host = headlessShell({}, { pages: { folder: join(import.meta.dirname, '../../dist/pages') }, argv });
  downloads = join(host.folder, 'downloads');
  mkdirSync(downloads);
  writeFileSync(join(host.folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${downloads}"`);
  vi.stubEnv('XDG_CONFIG_HOME', host.folder);
  vi.stubEnv('KIVO_RAREZAZ_DATA_DIR', join(host.folder, 'data'));
  vi.stubEnv('KIVO_CLOUD_URL', service.url);
  host.shell.registerScheme(ASSET_PROTOCOL);
  await startHost(host.shell, new LaunchRequests(host.shell));
  await vi.waitFor(async () => expect(await run('return document.body.innerText')).toContain('Kivo Rarezaz'));

  await run(`await kivoRarezaz.invoke('apps.installSpec', { spec: ${JSON.stringify(appSpec())} })`);
  const owner = await db.select({ tenantId: apps.ownerId }).from(apps).get();
  const bytes = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>');
  const asset = { appId: 'app', scope: 'app-asset', name: 'logo.svg', mimeType: 'image/svg+xml', bytes } as const;
  await writeAsset({ tenantId: owner?.tenantId ?? '', ...asset });
});
afterAll(async () => {
  await host.close();
  await service.close();
  vi.unstubAllEnvs();
});

test('the first page receives every launch request', async () => {
  await vi.waitFor(async () => {
    const seen = await run(`return [location.hash, document.querySelector('[role=status]')?.textContent]`);
    expect(seen).toEqual(['#/install/another', expect.stringMatching(/./)]);
  });
});

test('a page shows and reads the files of apps, and saves them by a link', async () => {
  const seen = await run(`
    const address = kivoRarezaz.assetUrl('app', 'logo.svg');
    const image = Object.assign(new Image(), { src: address });
    await image.decode();
    const link = Object.assign(document.createElement('a'), { href: address + '?filename=..%2Fmine.svg', download: '' });
    document.body.append(link);
    link.click();
    return [image.naturalWidth, (await (await fetch(address)).text()).slice(0, 4)];
  `);
  expect(seen).toEqual([30, '<svg']);
  await vi.waitFor(() => expect(readdirSync(downloads)).toEqual(['mine.svg']));
  await run(`location.href = kivoRarezaz.assetUrl('app', 'logo.svg')`);
  await vi.waitFor(() => expect(readFileSync(join(downloads, 'logo.svg'), 'utf8')).toContain('width="30"'));
  expect(readdirSync(downloads)).toEqual(['logo.svg', 'mine.svg']);
  expect(await run('return location.origin')).toBe('https://kivo.localhost');
});

test('a page runs no script but its own', async () => {
  const ran = await run(`
    document.body.append(Object.assign(document.createElement('script'), { textContent: 'window.ran = true' }));
    return String(window.ran);
  `);
  expect(ran).toBe('undefined');
});

test('a page receives a stream’s id before its end frame', async () => {
  const told = await run(`
    const told = [];
    const ended = new Promise(resolve => kivoRarezaz.on('stream:frame', frame => { told.push(frame); resolve(); }));
    const req = { appId: 'app', sessionId: 's', prompt: 'x', modelTier: 'basic' };
    const { id } = await kivoRarezaz.invoke('stream.start', { kind: 'builder-invoke', req });
    const early = told.length;
    await ended;
    return [early, told[0].id === id, told[0].kind, told[0].error.code];
  `);
  expect(told).toEqual([0, true, 'end', 'not_signed_in']);
});
