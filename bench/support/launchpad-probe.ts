// Runs what `npm start` runs, waits until the launchpad lists the given number of installed apps, prints that time in
// epoch milliseconds, and exits. With the argument "install", installs the apps first.
import { readFileSync } from 'node:fs';
import { BrowserShell } from '#rarezaz/shell/browser/browser-shell.ts';
import type { ShellWindow } from '#rarezaz/shell/desktop-shell.ts';

const [count = '', task] = process.argv.splice(2);

const { createWindow } = BrowserShell.prototype;
const loaded = Promise.withResolvers<ShellWindow>();
BrowserShell.prototype.createWindow = function (options) {
  const window = createWindow.call(this, options);
  window.on('loaded', () => loaded.resolve(window));
  return window;
};
await import('#demo-service/start.ts');

const { page } = await loaded.promise;
if (task === 'install') {
  const spec = readFileSync(new URL('../../examples/invoice-book.json', import.meta.url), 'utf8');
  await page.executeScript(`(${installCopies})(${spec}, ${count})`);
}
console.log(String(await page.executeScript(`(${whenListed})(${count})`)));
process.kill(process.pid, 'SIGTERM');

/** Runs in the launchpad. */
async function installCopies(spec: { readonly meta: object }, count: number): Promise<void> {
  for (let index = 0; index < count; index++) {
    const meta = { ...spec.meta, id: `app-${index}`, name: `App ${index}` };
    await window.kivoRarezaz?.invoke('apps.installSpec', { spec: { ...spec, meta } });
  }
}

/** Runs in the launchpad. The heading counts the cloud's examples too. */
async function whenListed(count: number): Promise<number> {
  const frame = () => new Promise(requestAnimationFrame);
  const listed = () => Number(document.querySelector('main h2 + span')?.textContent ?? 0);
  while (listed() < count || !document.querySelector('main li')?.textContent.includes('App ')) await frame();
  await frame();
  return Date.now();
}
