import { fork } from 'node:child_process';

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
  /**
   * For a program that runs strangers' code: messages are JSON. Structured ones that are nested deeply enough would end
   * the host while it reads them.
   */
  readonly jsonMessages?: boolean;
}

export interface ChildProcess {
  readonly serviceName: string;
  /** Absent when the process could not be started; its exit is then reported all the same. */
  readonly pid: number | undefined;
  /** Sends plain data; byte arrays, maps and dates arrive as such, unless messages are JSON. What a dead process is sent is dropped. */
  postMessage(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
  /** Called once. Exactly one of code and signal is null, or both when the process could not be started. */
  onExit(listener: (code: number | null, signal: NodeJS.Signals | null) => void): void;
  /** Ends the process at once, whatever it is doing. */
  kill(): void;
  /** Whether `kill` was called: an end that the host asked for is no crash. */
  readonly wasKilled: boolean;
}

export function startChildProcess(options: ChildProcessOptions): ChildProcess {
  const { program, serviceName, env = {}, runtimeFlags = [], jsonMessages = false } = options;
  const child = fork(program, [], {
    env,
    execArgv: [...runtimeFlags],
    serialization: jsonMessages ? 'json' : 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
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
    postMessage: message => void (child.connected && child.send(message as object, () => {})),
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
