import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { headlessShell } from '#test/support/host/headless-shell.ts';
import { openDisplay } from '#test/support/host/virtual-display.ts';
import { firstPaintOfBareBrowser } from './support/bare-browser.ts';
import { type Figure, median } from './support/measure.ts';

const STARTS = 5;
const MEGABYTES = 10;
const CALLS = 1000;

export default async function bench(): Promise<Figure[]> {
  return [await firstPaint(), ...(await calls())];
}

async function firstPaint(): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'shell-bench-'));
  mkdirSync(join(folder, 'pages'));
  writeFileSync(join(folder, 'pages', 'index.html'), '<!doctype html><p>Some text</p><script src="/page.js"></script>');
  writeFileSync(
    join(folder, 'pages', 'page.js'),
    `new PerformanceObserver(list => {
       const [entry] = list.getEntriesByName('first-contentful-paint');
       if (entry) kivoRarezaz.invoke('last', performance.timeOrigin + entry.startTime);
     }).observe({ type: 'paint', buffered: true })`,
  );
  const bare: number[] = [];
  const shell: number[] = [];
  const display = await openDisplay();
  const env = { ...process.env, DISPLAY: display.name };
  // Take the fastest start, to exclude noise from machine load. The first start only initializes the data directory.
  for (let start = 0; start <= STARTS; start++) {
    bare.push(await firstPaintOfBareBrowser(join(folder, 'bare'), env));
    shell.push(await firstPaintOfShell(folder, env));
  }
  display.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return {
    name: 'from process start to the first paint of a window',
    measured: Math.min(...shell.slice(1)),
    limit: 1.3 * Math.min(...bare.slice(1)) + 200,
    unit: 'ms',
  };
}

async function firstPaintOfShell(folder: string, env: NodeJS.ProcessEnv): Promise<number> {
  const program = join(import.meta.dirname, '../test/support/host/small-host.ts');
  const start = Date.now();
  const host = spawn(process.execPath, [program, folder], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  const ended = new Promise(done => host.once('close', done));
  let paintedAt = Number.NaN;
  for await (const line of createInterface(host.stdout)) {
    const [kind, time] = JSON.parse(line);
    if (kind !== 'received') continue;
    paintedAt = time;
    host.kill('SIGTERM');
  }
  await ended;
  return paintedAt - start;
}

async function calls(): Promise<Figure[]> {
  const { shell, close } = headlessShell({ 'index.html': '<!doctype html><p>Calls</p>' });
  const bytes = new Uint8Array(MEGABYTES * 2 ** 20).map((_, index) => index * 7);
  shell.handle('nothing', () => {});
  shell.handle('upload', (_page, request) => (request as Uint8Array).length);
  shell.handle('download', () => bytes);
  await shell.whenReady();
  const { page } = shell.createWindow({ title: 'Calls', width: 400, height: 300 });
  const times = (await page.executeScript(`(async () => {
    const times = { nothing: [], upload: [], download: [] };
    const bytes = await kivoRarezaz.invoke('download');
    for (const [channel, rounds] of [['nothing', ${CALLS}], ['upload', 9], ['download', 9]]) {
      for (let round = 0; round < rounds; round++) {
        const start = performance.now();
        await kivoRarezaz.invoke(channel, channel === 'upload' ? bytes : undefined);
        times[channel].push(performance.now() - start);
      }
    }
    return times;
  })()`)) as Record<'nothing' | 'upload' | 'download', number[]>;
  await close();
  // An empty call is dominated by the scheduler's wake-up latency, which fluctuates; use the quietest batch.
  const batches = Array.from({ length: CALLS / 50 }, (_, index) => times.nothing.slice(index * 50, index * 50 + 50));
  const rate = (durations: readonly number[]): number => (MEGABYTES * 1000) / Math.min(...durations);
  const fast = { limit: 50, unit: 'MB/s', atLeast: true } as const;
  return [
    {
      name: 'round trip of a page call, median of the fastest batch',
      measured: Math.min(...batches.map(median)),
      limit: 1,
      unit: 'ms',
    },
    { name: 'peak throughput from a page to the host', measured: rate(times.upload), ...fast },
    { name: 'peak throughput from the host to a page', measured: rate(times.download), ...fast },
  ];
}
