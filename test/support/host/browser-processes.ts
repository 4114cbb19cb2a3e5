import { readdirSync, readFileSync } from 'node:fs';

/** The PIDs of live browser processes whose profile is in `folder`, the main process first. */
export function browserProcesses(folder: string): number[] {
  const isHelper = (command: string) => Number(command.includes('--type='));
  return processesWith(`--user-data-dir=${folder}`)
    .sort((a, b) => isHelper(a.command) - isHelper(b.command))
    .map(({ pid }) => pid);
}

/** The argument lists of the live processes that have `text` in theirs. */
export const commandLinesWith = (text: string): string[][] =>
  processesWith(text).map(({ command }) => command.split('\0').slice(0, -1));

function processesWith(text: string): { pid: number; command: string }[] {
  return readdirSync('/proc').flatMap(name => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const command = readFileSync(`/proc/${name}/cmdline`, 'utf8');
      return command.includes(text) ? { pid: Number(name), command } : [];
    } catch {
      // The process has exited meanwhile.
      return [];
    }
  });
}
