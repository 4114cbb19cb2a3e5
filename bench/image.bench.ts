import { spawn } from 'node:child_process';
import { globSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { packageInto } from '#test/support/host/app-image.ts';
import { RunningHost } from '#test/support/host/running-host.ts';
import { openDisplay } from '#test/support/host/virtual-display.ts';
import { firstPaintOfBareBrowser } from './support/bare-browser.ts';
import { timeOfLaunchpadPaint } from './support/launchpad-paint.ts';
import type { Figure } from './support/measure.ts';

const ROUNDS = 5;

/** Needs FUSE: without it, the image would extract itself on every start. */
export default async function bench(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-bench-'));
  const display = await openDisplay();
  const host = new RunningHost({ DISPLAY: display.name, XDG_CACHE_HOME: folder, NODE_COMPILE_CACHE: undefined });
  const bare: number[] = [];
  const packaged: number[] = [];
  try {
    const image = await packageInto(folder);
    // Take the fastest start, to exclude noise from machine load. The first start only fills the data and cache
    // folders.
    for (let round = 0; round <= ROUNDS; round++) {
      const bareMs = await firstPaintOfBareBrowser(join(folder, 'bare'), { ...process.env, DISPLAY: display.name });
      bare.push(bareMs);
      packaged.push(await firstPaintOfImage(host, image, 4 * bareMs));
      if (round === 0) await untilNodeIsCached(folder);
      await host.quit();
    }
  } finally {
    await host.remove();
    display.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  const name = 'from the start of the AppImage to the first paint of the launchpad';
  return [{ name, measured: Math.min(...packaged.slice(1)), limit: 1.45 * Math.min(...bare.slice(1)), unit: 'ms' }];
}

/** Connects to the browser only after `undisturbedMs`, because a debugger slows the start. */
async function firstPaintOfImage(host: RunningHost, image: string, undisturbedMs: number): Promise<number> {
  const start = Date.now();
  await host.startWith(env => delay(undisturbedMs, spawn(image, { env, stdio: 'ignore' })));
  const launchpad = await host.window(/^\/$/);
  return (await launchpad.evaluate(timeOfLaunchpadPaint)) - start;
}

/** The host copies its Node a few seconds after its start, and drops the copy if it quits before that is done. */
async function untilNodeIsCached(cacheHome: string): Promise<void> {
  const isFinished = (name: string) => /-[0-9a-f]{16}$/.test(name);
  for (const deadline = Date.now() + 60_000; Date.now() < deadline; await delay(100)) {
    if (globSync('kivo-rarezaz/node-*', { cwd: cacheHome }).some(isFinished)) return;
  }
  throw new Error('The image did not cache its Node');
}
