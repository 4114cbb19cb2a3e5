import { spawnSync } from 'node:child_process';

/** For `test.skipIf`. In CI a missing program throws, so that no test is skipped there unnoticed. */
export function isInstalled(...programs: readonly string[]): boolean {
  const missing = programs.filter(program => spawnSync('which', [program]).status !== 0);
  if (missing.length > 0 && process.env.CI === 'true')
    throw new Error(`CI needs these programs: ${missing.join(', ')}`);
  return missing.length === 0;
}
