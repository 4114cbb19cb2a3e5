// The host as it is, with a probe in its first window, and little else that takes time to load: prints when the window was first painted, and how long calls of
// its page take. Then the host ends.
import { BrowserShell } from '#rarezaz/shell/browser-shell.ts';

export interface HostProbe {
  /** Milliseconds since 1970. */
  readonly paintedAt: number;
  /** Median milliseconds. */
  readonly emptyCall: number;
  readonly query: number;
}

const spec = {
  version: '0.1',
  meta: { id: 'app', name: 'App' },
  data: { collections: { notes: { schema: { title: 'string' } } } },
  pages: {},
};

const { createWindow } = BrowserShell.prototype;
BrowserShell.prototype.createWindow = function (options) {
  const window = createWindow.call(this, options);
  window.on('loaded', async () => {
    console.log(JSON.stringify(await window.page.executeScript(`(${probe})(${JSON.stringify(spec)})`)));
    await this.quit();
  });
  return window;
};
await import('#rarezaz/main/index.ts');

/** Runs in the page. */
async function probe(spec: object): Promise<HostProbe> {
  const paintedAt = await new Promise<number>(painted => {
    const observer = new PerformanceObserver(list => {
      const [entry] = list.getEntriesByName('first-contentful-paint');
      if (entry) painted(performance.timeOrigin + entry.startTime);
    });
    observer.observe({ type: 'paint', buffered: true });
  });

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
  return { paintedAt, emptyCall: median(times.empty), query: median(times.query) };
}
