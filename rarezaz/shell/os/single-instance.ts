import { createHash } from 'node:crypto';
import { mkdirSync, openSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { parseJson } from '#base/records.ts';
import { withTimeout } from '#base/with-timeout.ts';

const SQLITE_BUSY = 5;
/** A host that hangs takes the call and never answers it. */
const ANSWER_LIMIT_MS = 5000;
/**
 * How long a host that has the folder may take to listen, having only just started, or else to end: its windows, its
 * pages' last calls and its services have their time for that one after the other.
 */
const CHANGE_LIMIT_MS = 20_000;

/**
 * Makes this process the one host of the folder, and hears the command lines of later starts. Resolves with the function
 * that ends the hearing: a later start then waits for this process to end, and takes its place. When another host has the
 * folder, that one gets `argv`, and this resolves with nothing.
 */
export async function takeSingleInstance(
  folder: string,
  argv: readonly string[],
  onSecondStart: (argv: readonly string[]) => void,
): Promise<(() => void) | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const address = socketAddress(folder);
  for (const start = performance.now(); !takeLock(join(folder, 'lock')); await delay(50)) {
    const isSettled = await withTimeout(ANSWER_LIMIT_MS, handOver(address, argv), true);
    if (isSettled || performance.now() - start > CHANGE_LIMIT_MS) return undefined;
  }
  // A host that was killed leaves its socket behind; holding the lock, this process may clear it away.
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer(socket => {
    let text = '';
    socket.setEncoding('utf8').on('data', data => {
      text += data;
    });
    socket.on('error', () => {});
    socket.on('end', () => {
      socket.end();
      // A start that was killed while it spoke has said nothing.
      const argv = parseJson(text);
      if (Array.isArray(argv)) onSecondStart(argv);
    });
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
  server.unref();
  return () => void server.close();
}

const locks: DatabaseSync[] = [];

/** The system takes this lock back when the process ends, however it ends, which no file of one's own could promise. */
function takeLock(path: string): boolean {
  const lock = new DatabaseSync(path);
  try {
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
    locks.push(lock);
    return true;
  } catch (error) {
    lock.close();
    // The lower byte is the kind of failure. Any other than this one is no sign of another host.
    const isBusy = ((error as { errcode?: number }).errcode ?? 0) % 256 === SQLITE_BUSY;
    if (isBusy) return false;
    throw error;
  }
}

/** Resolves with whether the other host has taken it. */
function handOver(address: string, argv: readonly string[]): Promise<boolean> {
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
  // A socket's address has room for about 100 characters: a long one goes by way of its folder, which stays open for it.
  return `/proc/self/fd/${openSync(folder, 'r')}/socket`;
}
