import { expect, test } from 'vitest';
import { hostExecutable } from './host-executable.ts';

test.each([
  [{}, '/mount/host/scripts/kivo-rarezaz'],
  [{ APPIMAGE: '' }, '/mount/host/scripts/kivo-rarezaz'],
  [{ APPIMAGE: '/apps/Host.AppImage', APPDIR: '/mount/host' }, '/apps/Host.AppImage'],
  [{ APPIMAGE: '/apps/Terminal.AppImage', APPDIR: '/mount/ho' }, '/mount/host/scripts/kivo-rarezaz'],
])('the executable under %j', (env, path) => expect(hostExecutable('/mount/host', env)).toBe(path));
