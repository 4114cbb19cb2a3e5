import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = join(import.meta.dirname, '..', '..');

export const RUNNER_PROGRAM = fileURLToPath(new URL('./op-runner.ts', import.meta.url));

const SOURCE_FILES = [
  'package.json',
  'rarezaz/runner',
  'src/lib/base/keyed-queue.ts',
  'src/lib/infra/control-plane/sandbox',
  'src/lib/platform/dsl/lost-filter.ts',
  'src/lib/platform/operations/op-module',
];

/** The only paths the runner may read: its own code, which is a single file if it is bundled. */
const READABLE_PATHS = RUNNER_PROGRAM.endsWith('.ts') ? SOURCE_FILES.map(path => join(root, path)) : [RUNNER_PROGRAM];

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
