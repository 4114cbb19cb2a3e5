// A one-page host, run as a child process. Prints its events as JSON lines.
import { join } from 'node:path';
import { BrowserShell } from '#rarezaz/shell/browser/browser-shell.ts';

const [folder = '', ...argv] = process.argv.slice(2);
const report = (...values: readonly unknown[]): void => console.log(JSON.stringify(values));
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
shell.on('second-start', args => report('second start', ...args));
if (!(await shell.requestSingleInstanceLock(shell.getPath('userData')))) {
  report('not alone');
  shell.exit(0);
}
shell.handle('wait', () => new Promise(() => {}));
const earlierWork = Promise.withResolvers<void>();
shell.handle('last after earlier work', async () => {
  await earlierWork.promise;
  report('done last');
});
shell.on('quitting', waitFor => {
  if (!argv.includes('busy')) return;
  // Longer than the time for the last calls.
  setTimeout(earlierWork.resolve, 3000);
  waitFor(earlierWork.promise);
});
shell.handle('last', (_page, values) => report('received', values));
shell.on('all-windows-closed', () => void shell.quit());
shell.onQuit(async () => report('quitting'));
shell.onQuit(() => report('quitting still'));
await shell.whenReady();
const window = shell.createWindow({ title: 'Small', width: 300, height: 200 });
window.on('loaded', () => report('open'));
