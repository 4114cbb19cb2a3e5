import { join } from 'node:path';

const root = join(import.meta.dirname, '..', '..');

export const RUNNER_PROGRAM = join(import.meta.dirname, 'op-runner.ts');

/** All that the runner may read: its own program. */
const PROGRAM_FILES = [
  'package.json',
  'rarezaz/runner',
  'src/lib/infra/control-plane/sandbox',
  'src/lib/platform/dsl/lost-filter.ts',
  'src/lib/platform/operations/op-module',
];

/**
 * The walls around the whole process, for the case that a body gets out of its context: no code from texts, no changes
 * to built-ins that other apps' runs share, and the permission model, which leaves no network, processes, threads,
 * native code or files.
 */
export const RUNNER_FLAGS: readonly string[] = [
  '--disallow-code-generation-from-strings',
  '--frozen-intrinsics',
  '--permission',
  ...PROGRAM_FILES.map(path => `--allow-fs-read=${join(root, path)}`),
  '--max-old-space-size=512',
];
