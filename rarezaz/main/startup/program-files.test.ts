import { chmodSync, mkdtempSync, rmdirSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { enclosingAppImage, imageCommand } from './program-files.ts';

test.each([
  [{}, undefined],
  [{ APPIMAGE: '' }, undefined],
  [{ APPIMAGE: '/apps/Host.AppImage', APPDIR: '/mount/host' }, '/apps/Host.AppImage'],
  [{ APPIMAGE: '/apps/Terminal.AppImage', APPDIR: '/mount/ho' }, undefined],
])('the image under %j', (env, path) => expect(enclosingAppImage('/mount/host/AppRun', env)).toBe(path));

test('an image that has to unpack itself does so where nobody else can write', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-image-'));
  const command = (name: string, XDG_CACHE_HOME?: string) =>
    imageCommand('/a.AppImage', { APPDIR: join(folder, name), XDG_CACHE_HOME }).join(' ');
  const unpackingIn = (folder: string) => `env APPIMAGE_EXTRACT_AND_RUN=1 TMPDIR=${folder} /a.AppImage`;
  expect(command('mounted')).toBe('/a.AppImage');
  expect(command('appimage_extracted_1f')).toBe(unpackingIn(folder));
  chmodSync(folder, 0o1777);
  expect(command('appimage_extracted_1f', '/cache')).toBe(unpackingIn('/cache/kivo-rarezaz'));
  expect(command('appimage_extracted_1f', 'cache')).toBe(unpackingIn(join(homedir(), '.cache/kivo-rarezaz')));
  rmdirSync(folder);
});
