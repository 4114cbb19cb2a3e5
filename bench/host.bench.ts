import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { HostProbe } from './host-probe.ts';
import type { Figure } from './measure.ts';
import { openDisplay } from './virtual-display.ts';

const ROUNDS = 5;
const browser = process.env.KIVO_BROWSER ?? 'chromium';

export default async function bench(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-bench-'));
  const bare: number[] = [];
  const host: number[] = [];
  let probe: HostProbe | undefined;
  const display = await openDisplay();
  const env = { ...process.env, DISPLAY: display.name };
  try {
    // The quickest start of each counts: what a busy machine adds is no part of it. The first sets the folder up.
    for (let round = 0; round <= ROUNDS; round++) {
      bare.push(await firstPaintOfBareBrowser(join(folder, 'bare'), env));
      const start = Date.now();
      probe = await probeHost(join(folder, 'host'), env);
      host.push(probe.paintedAt - start);
    }
  } finally {
    display.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  const { emptyCall = 0, query = 0 } = probe ?? {};
  return [
    {
      name: 'from process start to the first paint of the launchpad',
      measured: Math.min(...host.slice(1)),
      limit: 1.5 * Math.min(...bare.slice(1)) + 300,
      unit: 'ms',
    },
    { name: 'a query of an app’s page', measured: query, limit: emptyCall + 2, unit: 'ms' },
  ];
}

async function probeHost(folder: string, outside: NodeJS.ProcessEnv): Promise<HostProbe> {
  const env = { ...outside, KIVO_RAREZAZ_DATA_DIR: folder };
  const program = join(import.meta.dirname, 'host-probe.ts');
  const host = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'ignore'] });
  const line = (await text(host.stdout)).split('\n').find(each => each.startsWith('{'));
  if (!line) throw new Error('The host has ended without a figure');
  return JSON.parse(line);
}

const staticPage = `<!doctype html><title>Static</title><p>Some text</p><script>
  new PerformanceObserver(list => {
    const [entry] = list.getEntriesByName('first-contentful-paint');
    if (entry) fetch('/painted', { method: 'POST', body: performance.timeOrigin + entry.startTime });
  }).observe({ type: 'paint', buffered: true });
</script>`;

async function firstPaintOfBareBrowser(folder: string, env: NodeJS.ProcessEnv): Promise<number> {
  const { promise: painted, resolve } = Promise.withResolvers<number>();
  const server = createServer(async (request, response) => {
    if (request.url === '/painted') resolve(Number(await text(request)));
    response.setHeader('content-type', 'text/html').end(staticPage);
  }).listen(0, '127.0.0.1');
  await new Promise(listening => server.once('listening', listening));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const args = [`--app=${address}`, `--user-data-dir=${folder}`, '--no-first-run'];
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  const start = Date.now();
  const shown = spawn(browser, args, { env, stdio: 'ignore', detached: true });
  const took = (await painted) - start;
  const gone = new Promise(closed => shown.once('close', closed));
  process.kill(-(shown.pid as number), 'SIGKILL');
  await gone;
  server.closeAllConnections();
  server.close();
  return took;
}
