import { join } from 'node:path';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { BrowserShell } from '#rarezaz/shell/browser/browser-shell.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { hostExecutable } from './host-executable.ts';
import { runHost } from './run-host.ts';
import type { StartOptions } from './start-host.ts';

const root = join(import.meta.dirname, '..', '..', '..');
const devServer = process.env.KIVO_RAREZAZ_DEV_SERVER || undefined;

export const createShell = (): DesktopShell =>
  new BrowserShell({
    appName: PRODUCT_NAME,
    appVersion: HOST_VERSION,
    execPath: hostExecutable(root),
    icon: join(root, 'rarezaz', 'renderer', 'icon.svg'),
    pages: devServer ? { server: devServer } : { folder: join(root, 'dist', 'pages') },
    browser: process.env.KIVO_BROWSER ?? 'chromium',
  });

export const runProgram = (shell: DesktopShell, connect?: StartOptions['connect']): Promise<void> =>
  runHost(shell, { devServer, connect, isSmoke: process.env.KIVO_RAREZAZ_SMOKE === '1' });
