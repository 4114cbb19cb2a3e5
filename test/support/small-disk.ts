/*
 * Runs a Node program in its own user and mount namespaces, where a tmpfs of the given size covers
 * a fresh temporary folder, then removes the folder even after a failure.
 */
import { execFile, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

const OWN_MOUNTS = ['--map-root-user', '--mount'];

export const canMount = process.env.CI === 'true' || spawnSync('unshare', [...OWN_MOUNTS, 'true']).status === 0;

/** Runs a module whose folder for temporary files is a disk of its own. */
export async function runOnSmallDisk(megabytes: number, program: string) {
  const disk = mkdtempSync(join(tmpdir(), 'kivo-small-disk-'));
  try {
    // `sh -c` takes `disk` as `$0` and the Node command as `$@`, which keeps the program's text
    // out of the shell script.
    const onDisk = ['sh', '-c', `mount -t tmpfs -o size=${megabytes}m tmpfs "$0" && TMPDIR="$0" "$@"`, disk];
    const node = [process.execPath, '--input-type=module', '-e', program];
    return await promisify(execFile)('unshare', [...OWN_MOUNTS, ...onDisk, ...node]);
  } finally {
    rmSync(disk, { recursive: true });
  }
}
