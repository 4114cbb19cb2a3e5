/*
 * Checks that the time to a listed launchpad hardly depends on how many apps are installed. Each
 * app count has its own data folder, which is filled once and then reused by all timed starts.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { openDisplay } from '#test/support/host/virtual-display.ts';
import type { Figure } from './support/measure.ts';

const ROUNDS = 5;
const [FEW, MANY] = [5, 500];

export default async function bench(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-bench-'));
  const display = await openDisplay();

  async function timeToList(count: number, ...task: string[]): Promise<number> {
    const env = {
      ...process.env,
      DISPLAY: display.name,
      KIVO_CLOUD_URL: 'demo',
      KIVO_RAREZAZ_DATA_DIR: join(folder, `${count}`),
    };
    const args = [join(import.meta.dirname, 'support/launchpad-probe.ts'), `${count}`, ...task];
    const start = Date.now();
    const { stdout } = await promisify(execFile)(process.execPath, args, { env });
    // The probe prints a time since 1970 on a line of digits alone. Without such a line, the
    // result is NaN.
    return Number(/^\d+$/m.exec(stdout)?.[0]) - start;
  }

  const few: number[] = [];
  const many: number[] = [];
  try {
    // Installing goes through the same function, but its time is discarded.
    for (const count of [FEW, MANY]) await timeToList(count, 'install');
    // Alternating the two counts spreads a slow spell of the machine over both.
    for (let round = 0; round < ROUNDS; round++) {
      few.push(await timeToList(FEW));
      many.push(await timeToList(MANY));
    }
  } finally {
    display.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  // Take the fastest start, to exclude noise from machine load.
  const name = `from process start to a launchpad that lists ${MANY} apps, against ${FEW}`;
  return [{ name, measured: Math.min(...many), limit: 1.5 * Math.min(...few), unit: 'ms' }];
}
