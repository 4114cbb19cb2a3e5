import { ProcessOpExecutor, type ProcessOpExecutorOptions } from '#infra/control-plane/local/process-op-executor.ts';
import { RUNNER_FLAGS, RUNNER_PROGRAM } from '#rarezaz/runner/runner-program.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { residentMemory } from './resident-memory.ts';

/** What runs the bodies of apps' own operations on the desktop. Its process starts with the first run. */
export function createRarezazOpExecutor(
  shell: Pick<DesktopShell, 'startChildProcess'>,
  options: Omit<ProcessOpExecutorOptions, 'spawn'> = {},
): ProcessOpExecutor {
  return new ProcessOpExecutor({
    // Elsewhere the question starts a program.
    memoryCheckMs: process.platform === 'linux' ? 250 : 2000,
    ...options,
    spawn() {
      const child = shell.startChildProcess({
        program: RUNNER_PROGRAM,
        serviceName: 'kivo-op-runner',
        runtimeFlags: RUNNER_FLAGS,
      });
      return { ...child, residentMemory: async () => child.pid && residentMemory(child.pid) };
    },
  });
}
