// An app that works on much data does so in a process of its own, so that nobody else waits for it. Only a process can
// be stopped at any time: a thread can't be terminated during an SQLite statement.
import { type ChildProcess, fork } from 'node:child_process';
import { SerializedJson } from '#base/serialized-json.ts';
import { ExpectedError } from '#infra/errors.ts';
import { OperationParamsError } from '../operation.ts';
import type { TaskName } from './tasks.ts';

/** Of a task's bytes or its result, sent ahead of the message. Passing much at once would block the host's thread. */
export interface TaskPart {
  readonly id: number;
  readonly part: Uint8Array;
  readonly start: number;
  /** Of all parts together. */
  readonly length: number;
}

export function* partsOf(id: number, bytes: Uint8Array): Generator<TaskPart> {
  for (let start = 0; start < bytes.length; start += PART_BYTES) {
    yield { id, part: bytes.subarray(start, start + PART_BYTES), start, length: bytes.length };
  }
}

/** Puts parts together where they belong, without a long copy at the end. */
export class ReceivedParts {
  readonly #bytes = new Map<number, Uint8Array>();

  add({ id, part, start, length }: TaskPart): void {
    this.#bytes.getOrInsertComputed(id, () => new Uint8Array(length)).set(part, start);
  }

  take(id: number): Uint8Array {
    const bytes = this.#bytes.get(id) ?? new Uint8Array();
    this.#bytes.delete(id);
    return bytes;
  }
}

export interface TaskRequest {
  readonly id: number;
  readonly task: TaskName;
  /** Each is JSON, or null for the one that is bytes. */
  readonly args: readonly (string | null)[];
}

export interface TaskReply {
  readonly id: number;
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

const OUT_OF_MEMORY = new ExpectedError('This is too much data at once. Try again with less.', 'too_much_data');
const APP_REMOVED = new ExpectedError('This app has been removed.', 'app_removed');
const CLOSING = new ExpectedError('The program is closing.', 'closing');

export class AppProcesses {
  readonly #args: readonly string[];
  readonly #heapLimitMb: number;
  readonly #processes = new Map<string, AppProcess>();
  /** Includes those that have been killed but still have the database open. */
  readonly #exits = new Set<Promise<void>>();
  #isClosed = false;

  constructor(database: string, files: string, { heapLimitMb = 2048 } = {}) {
    this.#args = [database, files];
    this.#heapLimitMb = heapLimitMb;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  async run(appId: string, task: TaskName, args: readonly unknown[]): Promise<SerializedJson> {
    if (this.#isClosed) throw CLOSING;
    return this.#processes.getOrInsertComputed(appId, () => this.#start(appId)).run(task, args);
  }

  /** Stops whatever an app's process does, because the app is being removed. */
  end(appId: string): void {
    this.#processes.get(appId)?.end(APP_REMOVED);
  }

  /** Stops all processes, and resolves when they have ended. Their unfinished changes are rolled back. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const process of [...this.#processes.values()]) process.end(CLOSING);
    await Promise.all(this.#exits);
  }

  #start(appId: string): AppProcess {
    const started = new AppProcess(this.#args, this.#heapLimitMb, () => {
      if (this.#processes.get(appId) === started) this.#processes.delete(appId);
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

/** Ends when it has been idle for a while. */
class AppProcess {
  readonly #child: ChildProcess;
  readonly exited: Promise<void>;
  readonly #onEnd: () => void;
  readonly #running = new Map<number, PromiseWithResolvers<SerializedJson>>();
  readonly #received = new ReceivedParts();
  #count = 0;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(args: readonly string[], heapLimitMb: number, onEnd: () => void) {
    this.#onEnd = onEnd;
    this.#child = fork(new URL('./app-data-program.ts', import.meta.url), args, {
      execArgv: ['--no-warnings', `--max-old-space-size=${heapLimitMb}`],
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

  async run(task: TaskName, args: readonly unknown[]): Promise<SerializedJson> {
    const id = ++this.#count;
    const result = Promise.withResolvers<SerializedJson>();
    this.#running.set(id, result);
    clearTimeout(this.#idleTimer);
    this.#child.ref();
    this.#child.channel?.ref();
    // The process may end before the caller gets the promise.
    result.promise.catch(() => {});
    const bytes = args.find(arg => arg instanceof Uint8Array);
    if (bytes) for (const part of partsOf(id, bytes)) await this.#send(part);
    const texts = args.map(arg => (arg === bytes && bytes ? null : (JSON.stringify(arg) ?? 'null')));
    void this.#send({ id, task, args: texts });
    return result.promise;
  }

  /** Resolves when the message has been sent, or can't be: then the process has ended, and `end` fails its tasks. */
  #send(message: TaskRequest | TaskPart): Promise<void> {
    return new Promise(resolve => this.#child.send(message, () => resolve()));
  }

  /** Fails what is running with `reason`. */
  end(reason: Error): void {
    clearTimeout(this.#idleTimer);
    this.#onEnd();
    this.#child.ref();
    this.#child.kill('SIGKILL');
    for (const { reject } of this.#running.values()) reject(reason);
    this.#running.clear();
  }

  #finish({ id, preview, failure }: TaskReply): void {
    const result = this.#running.get(id);
    this.#running.delete(id);
    if (failure) result?.reject(toError(failure));
    else result?.resolve(new SerializedJson(this.#received.take(id), preview));
    if (this.#running.size > 0) return;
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
