// An app that works on much data does so in a process of its own, so that nobody else waits for it. Only a process can
// be stopped at any time: a thread can't be terminated during an SQLite statement.
import { type ChildProcess, fork } from 'node:child_process';
import { TaskQueue } from '#base/keyed-queue.ts';
import { SerializedJson } from '#base/serialized-json.ts';
import { withTimeout } from '#base/with-timeout.ts';
import { ExpectedError } from '#infra/errors.ts';
import { OperationParamsError } from '../operation.ts';
import type { TaskName } from './tasks.ts';

/** Of a task's bytes or its result, sent ahead of the message. Passing much at once would block the host's thread. */
export interface TaskPart {
  readonly part: Uint8Array;
  readonly start: number;
  /** Of all parts together. */
  readonly length: number;
}

export function* partsOf(bytes: Uint8Array): Generator<TaskPart> {
  for (let start = 0; start < bytes.length; start += PART_BYTES) {
    yield { part: bytes.subarray(start, start + PART_BYTES), start, length: bytes.length };
  }
}

/** Puts parts together where they belong, without a long copy at the end. */
export class ReceivedParts {
  #bytes = new Uint8Array();

  add({ part, start, length }: TaskPart): void {
    if (start === 0) this.#bytes = new Uint8Array(length);
    this.#bytes.set(part, start);
  }

  take(): Uint8Array {
    const bytes = this.#bytes;
    this.#bytes = new Uint8Array();
    return bytes;
  }
}

export interface TaskRequest {
  readonly task: TaskName;
  readonly isWrite: boolean;
  /** Each is JSON, or null for the one that is bytes. */
  readonly args: readonly (string | null)[];
}

export interface TaskReply {
  /** Of the result, whose JSON came in parts. */
  readonly preview?: unknown;
  readonly failure?: TaskFailure;
}

export interface TaskFailure {
  readonly isExpected: boolean;
  readonly message: string;
  readonly code?: string | undefined;
  /** SQLite's result code. */
  readonly errcode?: number | undefined;
  readonly details?: Readonly<Record<string, unknown>> | undefined;
}

/** An idle process takes about 25 MB. */
const IDLE_MS = 30_000;
const PART_BYTES = 1_000_000;

const LIMITS = {
  heapMb: 2048,
  /** No honest call takes longer. The host's own writes, which may wait for it, give up after a minute. */
  callMs: 40_000,
  /** When the host quits, a write that takes longer is rolled back. */
  lastWriteMs: 5000,
};
type Limits = typeof LIMITS;

const OUT_OF_MEMORY = new ExpectedError('This is too much data at once. Try again with less.', 'too_much_data');
const TOO_LONG = new ExpectedError('This takes too long. Try again with less data.', 'timed_out');
const APP_REMOVED = new ExpectedError('This app has been removed.', 'app_removed');
const CLOSING = new ExpectedError('The program is closing.', 'closing');

/** The program is closing, and the task has not begun. */
export class NotBegunError extends ExpectedError {
  constructor() {
    super(CLOSING.message, CLOSING.code);
  }
}

/** What a page or an operation asks for. The host's own tasks, such as an install, may take any time. */
export type CallKind = 'read' | 'write' | 'file';

interface Worker {
  /** One at a time: of several that a process has received, nobody knows which have begun. */
  readonly tasks: TaskQueue;
  process?: AppProcess | undefined;
}
const newWorker = (): Worker => ({ tasks: new TaskQueue() });

interface App {
  readonly rows: Worker;
  /** Files may come from anyone, and no row should wait for them. */
  readonly files: Worker;
  isRemoved?: boolean;
}
const workersOf = ({ rows, files }: App) => [rows, files];

export class AppProcesses {
  readonly #args: readonly string[];
  readonly #limits: Limits;
  readonly #apps = new Map<string, App>();
  /** Includes those that have been killed but still have the database open. */
  readonly #exits = new Set<Promise<void>>();
  #isClosed = false;

  constructor(database: string, files: string, limits: Partial<Limits> = {}) {
    this.#args = [database, files];
    this.#limits = { ...LIMITS, ...limits };
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  run(appId: string, task: TaskName, args: readonly unknown[], call?: CallKind): Promise<SerializedJson> {
    const app = this.#apps.getOrInsertComputed(appId, () => ({ rows: newWorker(), files: newWorker() }));
    const worker = call === 'file' ? app.files : app.rows;
    return worker.tasks.run(async () => {
      if (app.isRemoved) throw APP_REMOVED;
      if (this.#isClosed) throw new NotBegunError();
      worker.process ??= this.#start(worker);
      const { process } = worker;
      const timer = call && setTimeout(() => process.end(TOO_LONG), this.#limits.callMs);
      try {
        return await process.run(task, args, call === undefined || call === 'write');
      } finally {
        clearTimeout(timer);
      }
    });
  }

  /** Stops whatever an app's processes do, because the app is being removed. */
  end(appId: string): void {
    const app = this.#apps.get(appId);
    if (!app) return;
    this.#apps.delete(appId);
    app.isRemoved = true;
    for (const { process } of workersOf(app)) process?.end(APP_REMOVED);
  }

  /** Resolves when all processes have ended. Those that write may finish first. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const { process } of [...this.#apps.values()].flatMap(workersOf)) {
      void process?.close(this.#limits.lastWriteMs);
    }
    await Promise.all(this.#exits);
  }

  #start(worker: Worker): AppProcess {
    const started = new AppProcess(this.#args, this.#limits.heapMb, () => {
      if (worker.process === started) worker.process = undefined;
    });
    this.#exits.add(started.exited);
    void started.exited.then(() => this.#exits.delete(started.exited));
    return started;
  }
}

let installed: AppProcesses | undefined;

/** Those of the local database, if it is a file. */
export function installAppProcesses(processes: AppProcesses | undefined): void {
  void installed?.close();
  installed = processes;
}
export const getAppProcesses = (): AppProcesses | undefined => installed;

interface RunningTask extends PromiseWithResolvers<SerializedJson> {
  readonly isWrite: boolean;
}

/** Ends when it has been idle for a while. */
class AppProcess {
  readonly #child: ChildProcess;
  readonly exited: Promise<void>;
  readonly #onEnd: () => void;
  readonly #received = new ReceivedParts();
  #running: RunningTask | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(args: readonly string[], heapMb: number, onEnd: () => void) {
    this.#onEnd = onEnd;
    this.#child = fork(new URL('./app-data-program.ts', import.meta.url), args, {
      execArgv: ['--no-warnings', `--max-old-space-size=${heapMb}`],
      serialization: 'advanced',
      // Tells the program when the host ends.
      stdio: ['pipe', 'inherit', 'inherit', 'ipc'],
    });
    this.#child.on('message', message => {
      const reply = message as TaskReply | TaskPart;
      if ('part' in reply) this.#received.add(reply);
      else this.#finish(reply);
    });
    this.exited = new Promise(resolve => {
      this.#child.on('error', error => {
        // It has not started, so there will be no 'exit'.
        if (this.#child.pid === undefined) resolve();
        this.end(error);
      });
      this.#child.on('exit', (code, signal) => {
        resolve();
        this.end(signal ? OUT_OF_MEMORY : new Error(`an app's data process ended with code ${code}`));
      });
    });
  }

  async run(task: TaskName, args: readonly unknown[], isWrite: boolean): Promise<SerializedJson> {
    const running = { ...Promise.withResolvers<SerializedJson>(), isWrite };
    this.#running = running;
    clearTimeout(this.#idleTimer);
    this.#child.ref();
    this.#child.channel?.ref();
    // The process may end before the caller gets the promise.
    running.promise.catch(() => {});
    const bytes = args.find(arg => arg instanceof Uint8Array);
    if (bytes) for (const part of partsOf(bytes)) await this.#send(part);
    const texts = args.map(arg => (arg === bytes && bytes ? null : (JSON.stringify(arg) ?? 'null')));
    void this.#send({ task, args: texts, isWrite });
    return running.promise;
  }

  /** Resolves when the message has been sent, or can't be: then the process has ended, and `end` fails its task. */
  #send(message: TaskRequest | TaskPart): Promise<void> {
    return new Promise(resolve => this.#child.send(message, () => resolve()));
  }

  async close(lastWriteMs: number): Promise<void> {
    const running = this.#running;
    if (running?.isWrite) await withTimeout(lastWriteMs, Promise.allSettled([running.promise]), undefined);
    this.end(CLOSING);
  }

  /** Fails what is running with `reason`. */
  end(reason: Error): void {
    clearTimeout(this.#idleTimer);
    this.#onEnd();
    this.#child.ref();
    this.#child.kill('SIGKILL');
    this.#running?.reject(reason);
    this.#running = undefined;
  }

  #finish({ preview, failure }: TaskReply): void {
    if (failure) this.#running?.reject(toError(failure));
    else this.#running?.resolve(new SerializedJson(this.#received.take(), preview));
    this.#running = undefined;
    this.#child.unref();
    this.#child.channel?.unref();
    this.#idleTimer = setTimeout(() => this.end(CLOSING), IDLE_MS).unref();
  }
}

function toError({ isExpected, message, code = '', errcode, details }: TaskFailure): Error {
  if (!isExpected) return Object.assign(new Error(message), { errcode });
  // Callers report it in another way than other expected errors.
  return code === 'invalid_params' ? new OperationParamsError(message) : new ExpectedError(message, code, details);
}
