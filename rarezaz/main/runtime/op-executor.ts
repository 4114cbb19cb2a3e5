import { ProcessOpExecutor, type ProcessOpExecutorOptions } from '#infra/control-plane/local/process-op-executor.ts';
import { RUNNER_PROGRAM, runnerFlags } from '#rarezaz/runner/runner-program.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { residentMemory } from './resident-memory.ts';

/** Creates the executor for apps' custom operations. Its child process is spawned on first use. */
export function createRarezazOpExecutor(
  shell: Pick<DesktopShell, 'startChildProcess'>,
  { heapLimitMb, ...options }: Omit<ProcessOpExecutorOptions, 'spawn'> & { readonly heapLimitMb?: number } = {},
): ProcessOpExecutor {
  return new ProcessOpExecutor({
    // Off Linux, reading memory use spawns a process, so poll less often.
    memoryCheckMs: process.platform === 'linux' ? 250 : 2000,
    ...options,
    spawn() {
      const child = shell.startChildProcess({
        program: RUNNER_PROGRAM,
        serviceName: 'kivo-op-runner',
        runtimeFlags: runnerFlags(heapLimitMb),
      });
      return { ...child, residentMemory: async () => child.pid && residentMemory(child.pid) };
    },
  });
}
