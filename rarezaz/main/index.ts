import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defaultUiLocale } from '#i18n/locales.ts';
import { hostCapabilities } from '#platform/dsl/compatibility.ts';
import { DEFAULT_CLOUD_BASE_URL, IPC_CONTRACT_VERSION } from '#rarezaz/shared/product.ts';
import { BrowserShell } from '#rarezaz/shell/browser-shell.ts';

const root = join(import.meta.dirname, '..', '..');
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string };
const server = process.env.KIVO_RAREZAZ_DEV_SERVER;

const shell = new BrowserShell({
  appName: 'Kivo Rarezaz',
  appVersion: version,
  execPath: join(root, 'scripts', 'kivo-rarezaz'),
  pages: server ? { server } : { folder: join(root, 'dist', 'pages') },
  browser: process.env.KIVO_BROWSER ?? 'chromium',
});

if (await shell.requestSingleInstanceLock()) {
  shell.on('all-windows-closed', () => void shell.quit());
  shell.handle('host.info', () => ({
    hostVersion: shell.appVersion,
    contractVersion: IPC_CONTRACT_VERSION,
    platform: process.platform,
    dataDir: shell.getPath('userData'),
    capabilities: hostCapabilities(),
    cloud: { baseUrl: DEFAULT_CLOUD_BASE_URL, loggedIn: false, upgradeRequired: false },
    locale: defaultUiLocale,
    accentColor: shell.accentColor,
  }));
  shell.handle('apps.list', () => []);
  await shell.whenReady();
  shell.createWindow({
    title: shell.appName,
    width: 1200,
    height: 800,
    minWidth: 720,
    minHeight: 480,
    onLink: url => /^https?:/.test(url) && void shell.openExternal(url),
  });
} else {
  shell.exit(0);
}
