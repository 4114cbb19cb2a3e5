import { readFileSync } from 'node:fs';
import { join } from 'node:path';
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
  shell.handle('host.info', () => ({ name: shell.appName, hostVersion: shell.appVersion }));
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
