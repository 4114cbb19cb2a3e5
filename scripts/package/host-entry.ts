// The entry point of the bundled host. It has no compile cache: that is keyed by path, and an image is mounted at a new
// path on every run.
import { setTimeout as delay } from 'node:timers/promises';
import { warnOnFailure } from '#rarezaz/main/background.ts';
import { createShell, runProgram } from '#rarezaz/main/startup/program.ts';
import { removeUnpackedImage } from './unpacked-image.ts';

/** Lets the first window load before the copy competes for the mount. */
const CACHE_NODE_DELAY_MS = 2000;

async function main(): Promise<void> {
  // Child processes must start even after a cached Node has been deleted.
  process.execPath = `/proc/${process.pid}/exe`;
  await runProgram(createShell());
  // Registered after the shell's own listener, which ends the processes that run from there.
  process.on('exit', () => removeUnpackedImage());

  // Set by `AppRun` when it found no copy.
  const copy = process.env.KIVO_CACHE_NODE_AT;
  if (!copy) return;
  await delay(CACHE_NODE_DELAY_MS);
  const { cacheNode } = await import('./node-cache.ts');
  await warnOnFailure('[host] could not cache Node:', () => cacheNode(process.execPath, copy));
}

// No top-level `await`: a lazily loaded chunk that imports from this one would wait for it for ever.
void main();
