import { createHash } from 'node:crypto';
import { mkdirSync, openSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { parseJson } from '#base/records.ts';
import { withTimeout } from '#base/with-timeout.ts';

const SQLITE_BUSY = 5;
/** A hung host accepts the connection but never answers. */
const ANSWER_TIMEOUT_MS = 5000;
/**
 * How long to wait for the lock holder to either start listening or exit. It covers the timeouts of a graceful shutdown
 * (windows, last page calls, services), which run in sequence.
 */
const TAKEOVER_TIMEOUT_MS = 20_000;

/**
 * Takes the folder's single-instance lock and listens for the command lines of later starts. Resolves with a function
 * that stops listening; a later start then waits for this process to exit and takes over. If another host holds the
 * lock, forwards `argv` to it and resolves with `undefined`.
 */
export async function takeSingleInstance(
  folder: string,
  argv: readonly string[],
  onSecondStart: (argv: readonly string[]) => void,
): Promise<(() => void) | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const address = socketAddress(folder);
  for (const start = performance.now(); !takeLock(join(folder, 'lock')); await delay(50)) {
    const isSettled = await withTimeout(ANSWER_TIMEOUT_MS, forwardArgv(address, argv), true);
    if (isSettled || performance.now() - start > TAKEOVER_TIMEOUT_MS) return undefined;
  }
  // A killed host leaves a stale socket. Removing it is safe while holding the lock.
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer(socket => {
    let text = '';
    socket.setEncoding('utf8').on('data', data => {
      text += data;
    });
    // A client that disconnects early is harmless.
    socket.on('error', () => {});
    socket.on('end', () => {
      socket.end();
      // Ignore anything but a command line, such as the truncated message of a process that was killed mid-write.
      const argv = parseJson(text);
      if (Array.isArray(argv) && argv.every(argument => typeof argument === 'string')) onSecondStart(argv);
    });
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
  server.unref();
  return () => void server.close();
}

const locks: DatabaseSync[] = [];

/** Uses an SQLite lock because the OS releases it however the process exits, unlike a plain lock file. */
function takeLock(path: string): boolean {
  const lock = new DatabaseSync(path);
  try {
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
    locks.push(lock);
    return true;
  } catch (error) {
    lock.close();
    // The low byte is the primary result code. Only SQLITE_BUSY means that another host is running.
    const isBusy = ((error as { errcode?: number }).errcode ?? 0) % 256 === SQLITE_BUSY;
    if (isBusy) return false;
    throw error;
  }
}

/** Resolves with whether the running host received `argv`. */
function forwardArgv(address: string, argv: readonly string[]): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)));
    socket.on('error', () => resolve(false));
    socket.on('close', failed => resolve(!failed)).resume();
  });
}

function socketAddress(folder: string): string {
  if (process.platform === 'win32') {
    return `\\\\.\\pipe\\kivo-rarezaz-${createHash('sha256').update(folder).digest('hex')}`;
  }
  const path = join(folder, 'socket');
  if (path.length < 100 || process.platform !== 'linux') return path;
  // Unix socket paths are limited to about 100 characters, so reach a long one through an open descriptor of its
  // folder.
  return `/proc/self/fd/${openSync(folder, 'r')}/socket`;
}
