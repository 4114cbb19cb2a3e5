// Runs the real host with a probe in its first window and as few extra imports as possible. Prints the time of the
// launchpad's paint, the latency of page calls and the time to open an app window, then exits.
import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserShell } from '#rarezaz/shell/browser/browser-shell.ts';
import type { ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { timeOfLaunchpadPaint } from './launchpad-paint.ts';

/** Median milliseconds. */
interface CallTimes {
  readonly emptyCall: number;
  readonly query: number;
}

export interface HostProbe extends CallTimes {
  /** Epoch milliseconds. */
  readonly paintedAt: number;
  /** Milliseconds from the open request to the app's rendered page. */
  readonly appWindow: number;
}

const spec = {
  version: '0.1',
  meta: { id: 'app', name: 'App', target: 'rarezaz' },
  data: { collections: { notes: { schema: { title: 'string' } } } },
  pages: { main: { type: 'Page', children: [{ type: 'Text', content: 'Notes: {{ collection.notes.count() }}' }] } },
};

const { createWindow } = BrowserShell.prototype;
let loaded = Promise.withResolvers<ShellWindow>();
BrowserShell.prototype.createWindow = function (options) {
  const window = createWindow.call(this, options);
  void window.hasLoaded.then(() => loaded.resolve(window));
  return window;
};
// No top-level `await`, for which the host's later chunks would wait.
void import('#rarezaz/main/index.ts').then(probe);

async function probe(): Promise<void> {
  const launchpad = await loaded.promise;
  const paintedAt = (await launchpad.page.executeScript(`(${timeOfLaunchpadPaint})()`)) as number;
  const calls = (await launchpad.page.executeScript(`(${timeCalls})(${JSON.stringify(spec)})`)) as CallTimes;
  // By then, a window has been opened ahead.
  await sleep(2000);
  loaded = Promise.withResolvers();
  const start = Date.now();
  await launchpad.page.executeScript(`kivoRarezaz.invoke('apps.openWindow', { appId: '${spec.meta.id}' })`);
  const renderedAt = (await (await loaded.promise).page.executeScript(`(${whenRendered})()`)) as number;
  console.log(JSON.stringify({ ...calls, paintedAt, appWindow: renderedAt - start } satisfies HostProbe));
  process.kill(process.pid, 'SIGTERM');
}

/** Runs in the app's page and resolves to the epoch milliseconds at which its data first appeared. */
async function whenRendered(): Promise<number> {
  const frame = () => new Promise(requestAnimationFrame);
  while (!/Notes: [1-9]/.test(document.body.textContent)) await frame();
  await frame();
  return Date.now();
}

/** Runs in the launchpad. */
async function timeCalls(spec: object): Promise<CallTimes> {
  const call = window.kivoRarezaz?.invoke as (channel: string, request?: object) => Promise<unknown>;
  await call('apps.installSpec', { spec });
  const run = (operation: string, params: object) => call('runtime.runOperation', { appId: 'app', operation, params });
  await run('platform.db.insert', { collection: 'notes', rows: [{ title: 'one' }] });
  const times: Record<'empty' | 'query', number[]> = { empty: [], query: [] };
  for (let round = 0; round < 200; round++) {
    const start = performance.now();
    await call('cloud.status');
    const between = performance.now();
    await run('platform.db.query', { collection: 'notes' });
    times.empty.push(between - start);
    times.query.push(performance.now() - between);
  }
  const median = (list: number[]) => list.sort((a, b) => a - b)[list.length >> 1] as number;
  return { emptyCall: median(times.empty), query: median(times.query) };
}
