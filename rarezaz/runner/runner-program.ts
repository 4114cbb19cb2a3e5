import { join } from 'node:path';
import { BUILD } from '#base/build-settings.ts';

const root = join(import.meta.dirname, '..', '..');

/** In a package the runner is this single file, beside the host's bundle. */
export const BUNDLED_RUNNER_FILE = 'op-runner.mjs';

export const RUNNER_PROGRAM = join(import.meta.dirname, BUILD ? BUNDLED_RUNNER_FILE : 'op-runner.ts');

const SOURCE_FILES = [
  'package.json',
  'rarezaz/runner',
  'src/lib/infra/control-plane/sandbox',
  'src/lib/platform/dsl/lost-filter.ts',
  'src/lib/platform/operations/op-module',
];

/** The only paths the runner may read: its own code. */
const READABLE_PATHS = BUILD ? [RUNNER_PROGRAM] : SOURCE_FILES.map(path => join(root, path));

/**
 * Process-level defences, in case a body escapes its context: no `eval`, and the permission model, which denies network,
 * child processes, workers, native addons and files.
 */
export const runnerFlags = (heapLimitMb = 512): readonly string[] => [
  '--disallow-code-generation-from-strings',
  '--permission',
  ...READABLE_PATHS.map(path => `--allow-fs-read=${path}`),
  `--max-old-space-size=${heapLimitMb}`,
];
