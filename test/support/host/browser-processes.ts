import { readdirSync, readFileSync } from 'node:fs';

interface LiveProcess {
  readonly pid: number;
  readonly group: number;
  readonly command: string;
}

/** The PIDs of live browser processes whose profile is in `folder`, the main process first. */
export function browserProcesses(folder: string): number[] {
  // Not by `--type=`: a helper has the main process's command line between fork and exec.
  const isHelper = ({ pid, group }: LiveProcess) => Number(pid !== group);
  return processesWith(`--user-data-dir=${folder}`)
    .sort((a, b) => isHelper(a) - isHelper(b))
    .map(({ pid }) => pid);
}

/** The argument lists of the live processes that have `text` in theirs. */
export const commandLinesWith = (text: string): string[][] =>
  processesWith(text).map(({ command }) => command.split('\0').slice(0, -1));

function processesWith(text: string): LiveProcess[] {
  return readdirSync('/proc').flatMap(name => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const command = readFileSync(`/proc/${name}/cmdline`, 'utf8');
      if (!command.includes(text)) return [];
      const [, group] = /\) \S \d+ (\d+)/.exec(readFileSync(`/proc/${name}/stat`, 'utf8')) ?? [];
      return { pid: Number(name), group: Number(group), command };
    } catch {
      // The process has exited meanwhile.
      return [];
    }
  });
}
