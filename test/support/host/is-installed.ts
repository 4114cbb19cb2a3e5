import { execFileSync } from 'node:child_process';

/** Whether this machine has all of these programs, without which a test can't run. */
export const isInstalled = (...programs: readonly string[]): boolean =>
  programs.every(program => {
    try {
      return Boolean(execFileSync('which', [program]));
    } catch {
      return false;
    }
  });
