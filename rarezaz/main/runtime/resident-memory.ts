import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** A process's resident set size in bytes, or undefined if it has exited. */
export async function residentMemory(pid: number): Promise<number | undefined> {
  try {
    const kilobytes = await (READERS[process.platform as 'linux'] ?? READERS.darwin)(pid);
    return Number.isNaN(kilobytes) ? undefined : kilobytes * 1024;
  } catch {
    return undefined;
  }
}

const READERS = {
  async linux(pid: number): Promise<number> {
    return Number(/^VmRSS:\s+(\d+)/m.exec(await readFile(`/proc/${pid}/status`, 'utf8'))?.[1]);
  },
  async darwin(pid: number): Promise<number> {
    return Number.parseInt((await run('ps', ['-o', 'rss=', '-p', `${pid}`])).stdout, 10);
  },
  /** The last field looks like "123,456 K", with locale-specific separators. */
  async win32(pid: number): Promise<number> {
    const { stdout } = await run('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']);
    return Number.parseInt(stdout.split('","').at(-1)?.replace(/\D/g, '') ?? '', 10);
  },
};
