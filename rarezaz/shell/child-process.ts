import { fork, spawn } from 'node:child_process';
import type { EventEmitter } from 'node:events';

/** A program of the host that runs in a process of its own and talks to the host in messages. */
export interface ChildProcessOptions {
  /** Path of the program's file. */
  readonly program: string;
  /** What crash reports call the process. */
  readonly serviceName: string;
  /** The whole environment: the host's own never leaks into a child. */
  readonly env?: Readonly<Record<string, string>>;
  /** Flags of the runtime, such as those of its permission model. */
  readonly runtimeFlags?: readonly string[];
}

export interface ChildProcess {
  readonly serviceName: string;
  /** Absent when the process could not be started; its exit is then reported all the same. */
  readonly pid: number | undefined;
  /**
   * Sends what JSON can hold. Settles when the process has taken the message in; until then the host holds it in its
   * memory. What a dead process is sent is dropped.
   */
  postMessage(message: unknown): Promise<void>;
  onMessage(listener: (message: unknown) => void): void;
  /** Called once. Exactly one of code and signal is null, or both when the process could not be started. */
  onExit(listener: (code: number | null, signal: NodeJS.Signals | null) => void): void;
  /** Ends the process at once, whatever it is doing. */
  kill(): void;
  /** Whether `kill` was called: an end that the host asked for is no crash. */
  readonly wasKilled: boolean;
}

export function startChildProcess(options: ChildProcessOptions): ChildProcess {
  const { program, serviceName, env = {}, runtimeFlags = [] } = options;
  const child = fork(program, [], {
    env,
    execArgv: [...runtimeFlags],
    // A structured message that is nested deeply enough would end the host while it reads it.
    serialization: 'json',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  // The runtime's own messages hand over sockets. A child that makes one up would end the host.
  child.removeAllListeners('internalMessage');
  if (child.pid !== undefined && process.platform !== 'win32') endWithHost(child, child.pid);
  let wasKilled = false;
  let ended = false;
  const exitListeners = new Set<(code: number | null, signal: NodeJS.Signals | null) => void>();
  const end = (code: number | null, signal: NodeJS.Signals | null): void => {
    if (ended) return;
    ended = true;
    for (const listener of exitListeners) listener(code, signal);
  };
  child.on('exit', end);
  // A process that never started has no exit event. Other errors are messages that met a closed channel.
  child.on('error', () => child.pid === undefined && end(null, null));

  return {
    serviceName,
    pid: child.pid,
    postMessage: message =>
      new Promise(taken => {
        if (child.connected) child.send(message as object, () => taken());
        else taken();
      }),
    onMessage: listener => void child.on('message', listener),
    onExit: listener => void exitListeners.add(listener),
    kill() {
      wasKilled = true;
      child.kill('SIGKILL');
    },
    get wasKilled() {
      return wasKilled;
    },
  };
}

/**
 * A child that never yields doesn't notice that the host was killed. This shell does, since its input ends then. Windows
 * ends the children by itself.
 */
function endWithHost(child: EventEmitter, pid: number): void {
  const watcher = spawn('/bin/sh', ['-c', `read -r line; kill -9 ${pid}`], {
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  watcher.on('error', () => {});
  watcher.unref();
  // Afterwards the number could be another process's.
  child.on('exit', () => watcher.kill('SIGKILL'));
}
