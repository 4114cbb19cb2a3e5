// A one-page host, run as a child process. Prints its events as JSON lines.
import { join } from 'node:path';
import { BrowserShell } from '#rarezaz/shell/browser/browser-shell.ts';

const [folder = '', ...argv] = process.argv.slice(2);
const tell = (...what: readonly unknown[]): void => console.log(JSON.stringify(what));
const shell = new BrowserShell({
  appName: 'Small Host',
  appVersion: '1.0.0',
  execPath: process.execPath,
  icon: '',
  pages: { folder: join(folder, 'pages') },
  browser: process.env.KIVO_BROWSER ?? 'chromium',
  isHeadless: !process.env.DISPLAY,
  argv,
  userData: join(folder, 'user-data'),
});
shell.on('second-start', args => tell('second start', ...args));
if (!(await shell.requestSingleInstanceLock())) {
  tell('not alone');
  shell.exit(0);
}
shell.handle('wait', () => new Promise(() => {}));
shell.handle('last', (_page, what) => tell('heard', what));
shell.onQuit(async () => tell('quitting'));
shell.onQuit(() => tell('quitting still'));
await shell.whenReady();
const window = shell.createWindow({ title: 'Small', width: 300, height: 200 });
window.on('loaded', () => tell('open'));
