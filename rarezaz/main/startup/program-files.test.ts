import { expect, test } from 'vitest';
import { enclosingAppImage, imageCommand } from './program-files.ts';

test.each([
  [{}, undefined],
  [{ APPIMAGE: '' }, undefined],
  [{ APPIMAGE: '/apps/Host.AppImage', APPDIR: '/mount/host' }, '/apps/Host.AppImage'],
  [{ APPIMAGE: '/apps/Terminal.AppImage', APPDIR: '/mount/ho' }, undefined],
])('the image under %j', (env, path) => expect(enclosingAppImage('/mount/host/AppRun', env)).toBe(path));

test.each([
  [{ APPDIR: '/mount/host', TMPDIR: '/private' }, '/a.AppImage'],
  [{ APPDIR: '/tmp/appimage_extracted_1f' }, 'env APPIMAGE_EXTRACT_AND_RUN=1 /a.AppImage'],
  [
    { APPDIR: '/private/appimage_extracted_1f', TMPDIR: '/private' },
    'env APPIMAGE_EXTRACT_AND_RUN=1 TMPDIR=/private /a.AppImage',
  ],
])('under %j the image is started as %s', (env, command) => {
  expect(imageCommand('/a.AppImage', env).join(' ')).toBe(command);
});
