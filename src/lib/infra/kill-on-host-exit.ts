import { type ChildProcess, spawn } from 'node:child_process';

/**
 * A child stuck in a loop, or in a long call, never notices that the host was killed. This watchdog shell does, because
 * its stdin closes. Windows kills child processes by itself.
 */
export function killOnHostExit(child: ChildProcess): void {
  if (child.pid === undefined || process.platform === 'win32') return;
  const watcher = spawn('/bin/sh', ['-c', `read -r line; kill -9 ${child.pid}`], {
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  // The watchdog is best effort: the child works without it.
  watcher.on('error', () => {});
  watcher.unref();
  // After the child's exit its PID could be reused by another process.
  child.on('exit', () => watcher.kill('SIGKILL'));
}
