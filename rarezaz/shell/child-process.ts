import { fork } from 'node:child_process';
import { killOnHostExit } from '#infra/kill-on-host-exit.ts';

/** A helper program that runs in its own process and talks to the host over IPC. */
export interface ChildProcessOptions {
  /** Path of the program's file. */
  readonly program: string;
  /** The process's name in crash reports. */
  readonly serviceName: string;
  /** The complete environment: the child inherits nothing from the host's. */
  readonly env?: Readonly<Record<string, string>>;
  /** Node flags, such as those of the permission model. */
  readonly runtimeFlags?: readonly string[];
}

export interface ChildProcess {
  readonly serviceName: string;
  /** `undefined` when the spawn failed; `onExit` still fires. */
  readonly pid: number | undefined;
  /**
   * Sends a JSON-serializable message. Resolves once it is flushed to the child; until then it is buffered in the
   * host's memory. Messages to a dead process are dropped.
   */
  postMessage(message: unknown): Promise<void>;
  onMessage(listener: (message: unknown) => void): void;
  /** Called once. Either `code` or `signal` is null; both are when the spawn failed. */
  onExit(listener: (code: number | null, signal: NodeJS.Signals | null) => void): void;
  /** Sends SIGKILL. */
  kill(): void;
  /** Whether `kill` was called, to tell an intended exit from a crash. */
  readonly wasKilled: boolean;
}

export function startChildProcess(options: ChildProcessOptions): ChildProcess {
  const { program, serviceName, env = {}, runtimeFlags = [] } = options;
  const child = fork(program, [], {
    env,
    execArgv: [...runtimeFlags],
    // With 'advanced' serialization, a deeply nested message would crash the host during deserialization.
    serialization: 'json',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  // Node passes socket handles in internal messages. A forged one from the child would crash the host.
  child.removeAllListeners('internalMessage');
  // Until its first message, the child can't be stuck. Starting two processes at once would hold up other apps.
  child.once('message', () => killOnHostExit(child));
  let wasKilled = false;
  let ended = false;
  const exitListeners = new Set<(code: number | null, signal: NodeJS.Signals | null) => void>();
  const end = (code: number | null, signal: NodeJS.Signals | null): void => {
    if (ended) return;
    ended = true;
    for (const listener of exitListeners) listener(code, signal);
  };
  child.on('exit', end);
  // A failed spawn emits no 'exit' event. Other errors only mean a message was sent to a closed channel.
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
