import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { FEED_FILE } from '#rarezaz/shell/updates/release-feed.ts';

const PACKAGER = join(import.meta.dirname, '../../../scripts/package/index.ts');

/** Runs the packaging with these options, and returns the path of the image in `out`. */
export async function packageInto(out: string, args: readonly string[] = [], env: NodeJS.ProcessEnv = {}) {
  await promisify(execFile)(process.execPath, [PACKAGER, '--out', out, ...args], { env: { ...process.env, ...env } });
  return join(out, JSON.parse(readFileSync(join(out, FEED_FILE), 'utf8')).file);
}

/** The variables that let the image start here: where FUSE doesn't work, it has to extract itself. */
export async function appImageEnvironment(image: string): Promise<NodeJS.ProcessEnv> {
  const probe = spawn(image, ['--appimage-mount'], { stdio: ['ignore', 'pipe', 'ignore'] });
  const closed = once(probe, 'close');
  const [output] = await Promise.race([once(probe.stdout, 'data'), closed]);
  const canMount = existsSync(join(String(output).trim(), 'AppRun'));
  probe.kill();
  await closed;
  return canMount ? {} : { APPIMAGE_EXTRACT_AND_RUN: '1' };
}
