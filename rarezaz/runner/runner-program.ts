import { join } from 'node:path';

const root = join(import.meta.dirname, '..', '..');

export const RUNNER_PROGRAM = join(import.meta.dirname, 'op-runner.ts');

/** The only paths the runner may read: its own source. */
const PROGRAM_FILES = [
  'package.json',
  'rarezaz/runner',
  'src/lib/infra/control-plane/sandbox',
  'src/lib/platform/dsl/lost-filter.ts',
  'src/lib/platform/operations/op-module',
];

/**
 * Process-level defences, in case a body escapes its context: no `eval`, frozen built-ins (all apps' runs share them),
 * and the permission model, which denies network, child processes, workers, native addons and files.
 */
export const runnerFlags = (heapLimitMb = 512): readonly string[] => [
  '--disallow-code-generation-from-strings',
  '--frozen-intrinsics',
  '--permission',
  ...PROGRAM_FILES.map(path => `--allow-fs-read=${join(root, path)}`),
  `--max-old-space-size=${heapLimitMb}`,
];
