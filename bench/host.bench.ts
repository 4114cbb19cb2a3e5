/*
 * Compares the start of the host with that of a bare browser on the same display, round by round,
 * and takes the cost of a query from the same runs. The host is bundled once with a probe as its
 * entry, and each start prints one JSON line before it ends. The data folders are shared by all
 * rounds, so the first round is left out of the start times.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { build } from 'rolldown';
import { openDisplay } from '#test/support/host/virtual-display.ts';
import hostBundle from '../rolldown.config.ts';
import { firstPaintOfBareBrowser } from './support/bare-browser.ts';
import type { HostProbe } from './support/host-probe.ts';
import type { Figure } from './support/measure.ts';

const ROUNDS = 5;

export default async function bench(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-bench-'));
  const bare: number[] = [];
  const host: number[] = [];
  const appWindow: number[] = [];
  let probe: HostProbe | undefined;
  // Bundled as `npm start` does it, beside the packages that are loaded at run time.
  const bundle = join(import.meta.dirname, '../dist/bench');
  const input = join(import.meta.dirname, 'support/host-probe.ts');
  // Keeps the settings of the real bundle and replaces just its entry and its output.
  await build({ ...hostBundle, input, output: { dir: bundle } });
  const display = await openDisplay();
  const env = { ...process.env, DISPLAY: display.name };
  try {
    // Take the fastest start, to exclude noise from machine load. The first start only initializes the data directory.
    for (let round = 0; round <= ROUNDS; round++) {
      bare.push(await firstPaintOfBareBrowser(join(folder, 'bare'), env));
      const start = Date.now();
      probe = await probeHost(join(bundle, 'host-probe.js'), join(folder, 'host'), env);
      // The probe reports a time since 1970, so the start is taken from `Date.now()` and not from
      // `performance.now()`, whose origin differs per process.
      host.push(probe.paintedAt - start);
      appWindow.push(probe.appWindow);
    }
  } finally {
    display.close();
    for (const each of [folder, bundle]) rmSync(each, { recursive: true, force: true, maxRetries: 5 });
  }
  // The query figures come from the last round, and each is already a median.
  const { emptyCall = 0, query = 0 } = probe ?? {};
  return [
    {
      name: 'from process start to the first paint of the launchpad',
      measured: Math.min(...host.slice(1)),
      limit: 1.4 * Math.min(...bare.slice(1)),
      unit: 'ms',
    },
    {
      name: 'from the open request to the app’s rendered page',
      measured: Math.min(...appWindow.slice(1)),
      limit: 0.25 * Math.min(...bare.slice(1)),
      unit: 'ms',
    },
    { name: 'a query of an app’s page', measured: query, limit: emptyCall + 2, unit: 'ms' },
  ];
}

async function probeHost(program: string, folder: string, outside: NodeJS.ProcessEnv): Promise<HostProbe> {
  const env = { ...outside, KIVO_RAREZAZ_DATA_DIR: folder };
  const host = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'ignore'] });
  // Reading the output to its end also waits until the host has closed it. Other lines may be
  // printed, so the figure is found by its opening brace.
  const line = (await text(host.stdout)).split('\n').find(each => each.startsWith('{'));
  if (!line) throw new Error('The host has ended without a figure');
  return JSON.parse(line);
}
