import { expect, test } from 'vitest';
import { enclosingAppImage } from './program-files.ts';

test.each([
  [{}, undefined],
  [{ APPIMAGE: '' }, undefined],
  [{ APPIMAGE: '/apps/Host.AppImage', APPDIR: '/mount/host' }, '/apps/Host.AppImage'],
  [{ APPIMAGE: '/apps/Terminal.AppImage', APPDIR: '/mount/ho' }, undefined],
])('the image under %j', (env, path) => expect(enclosingAppImage('/mount/host/AppRun', env)).toBe(path));
