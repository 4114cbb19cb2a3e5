import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BUILD } from '#base/build-settings.ts';
import { escapeLog } from '#infra/escaped-log.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { DEFAULT_FEED_URL, PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { BrowserShell } from '#rarezaz/shell/browser/browser-shell.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { systemPath } from '#rarezaz/shell/os/system.ts';
import { APP_WINDOW } from '../windows/windows.ts';
import { copyOutOfImage, enclosingAppImage, imageCommand, PROGRAM_FILES } from './program-files.ts';
import { runHost } from './run-host.ts';
import type { StartOptions } from './start-host.ts';

const devServer = process.env.KIVO_RAREZAZ_DEV_SERVER || undefined;
const isSmoke = process.env.KIVO_RAREZAZ_SMOKE === '1';

export function createShell(): DesktopShell {
  if (isSmoke) setTemporaryDataFolder();
  const { script, pages, icon } = PROGRAM_FILES;
  const image = enclosingAppImage(script);
  const publicKey = BUILD?.feedPublicKey;
  return new BrowserShell({
    appName: PRODUCT_NAME,
    appVersion: HOST_VERSION,
    isPackaged: BUILD !== undefined,
    execPath: image ?? script,
    startCommand: image ? imageCommand(image) : [script],
    icon: image ? copyOutOfImage(icon, systemPath('userData', PRODUCT_NAME)) : icon,
    pages: devServer ? { server: devServer } : { folder: pages },
    spareWindow: APP_WINDOW,
    browser: process.env.KIVO_BROWSER ?? 'chromium',
    ...(image && publicKey && { releaseFeed: { url: DEFAULT_FEED_URL, publicKey } }),
  });
}

export function runProgram(shell: DesktopShell, connect?: StartOptions['connect']): Promise<void> {
  escapeLog();
  return runHost(shell, { devServer, connect, isSmoke });
}

/** The self-check installs an app, which must not end up among the user's own. */
function setTemporaryDataFolder(): void {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-smoke-'));
  process.env.KIVO_RAREZAZ_DATA_DIR = folder;
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
}
