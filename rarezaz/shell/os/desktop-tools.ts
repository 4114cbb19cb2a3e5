import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { withTimeout } from '#base/with-timeout.ts';

const run = promisify(execFile);

/** An opener may block until the program it started exits. Still running after this timeout counts as success. */
const OPENER_TIMEOUT_MS = 3000;

const opener: Readonly<Record<string, readonly [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Opens a URL or path in the user's default program. Rejects when there is none. */
export async function openWithDesktop(target: string): Promise<void> {
  const [program, ...args] = opener[process.platform] ?? ['xdg-open'];
  const folder = await mkdtemp(join(tmpdir(), 'kivo-open-'));
  const path = join(folder, 'stderr');
  const stderr = await open(path, 'w');
  try {
    // The opened program inherits stderr and outlives the host. With a pipe, writing a warning after the host's exit
    // would kill it with SIGPIPE, so use a file.
    const child = spawn(program, [...args, target], { stdio: ['ignore', 'ignore', stderr.fd], detached: true });
    const [code] = await withTimeout(OPENER_TIMEOUT_MS, once(child, 'exit'), [0]);
    if (code === 0) return;
    // xdg-open lists every browser that it has tried.
    console.warn(`[shell] ${program} failed:`, (await readFile(path, 'utf8')).trim());
    throw new Error(`No program could open ${target}`);
  } finally {
    await stderr.close();
    // A leftover temp folder is no reason to fail.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** On Linux this only opens the folder; selecting the file takes a file manager on the session bus. */
export async function revealInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  // explorer exits with 1 even on success.
  if (process.platform === 'win32') return void (await run('explorer', [`/select,${path}`]).catch(() => {}));
  await openWithDesktop(dirname(path));
}
