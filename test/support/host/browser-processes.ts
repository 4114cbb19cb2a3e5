import { readdirSync, readFileSync } from 'node:fs';

/** The PIDs of live browser processes whose profile is in `folder`, the main process first. */
export function browserProcesses(folder: string): number[] {
  const found: [isHelper: boolean, pid: number][] = [];
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue;
    try {
      const command = readFileSync(`/proc/${name}/cmdline`, 'utf8');
      if (command.includes(`--user-data-dir=${folder}`)) found.push([command.includes('--type='), Number(name)]);
    } catch {
      // The process has exited meanwhile.
    }
  }
  return found.sort(([a], [b]) => Number(a) - Number(b)).map(([, pid]) => pid);
}
