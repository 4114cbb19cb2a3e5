import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { HostMessage, RunnerMessage } from '../sandbox/runner-messages.ts';
import { answerCall } from './answer-call.ts';
import { readEnvelope, writeJson } from './json-text.ts';
import type { OpExecutor, OpFacade, OpRunRequest } from './op-executor.ts';

/** A started runner as the executor sees it. */
export interface OpRunnerChildHandle {
  postMessage(message: HostMessage): void;
  /** Nothing is known of the message: a body may have got hold of the process that sends it. */
  onMessage(listener: (message: unknown) => void): void;
  onExit(listener: (code: number | null, signal: string | null) => void): void;
  kill(): void;
  /** Bytes of the machine's memory that the process holds; undefined when that can't be told. */
  residentMemory?(): Promise<number | undefined>;
}

export interface ProcessOpExecutorOptions {
  readonly spawn: () => OpRunnerChildHandle;
  readonly bootTimeoutMs?: number;
  readonly memoryLimit?: number;
  readonly memoryCheckMs?: number;
}

/**
 * Calls of bodies that may wait for their answers at once. An operation that calls itself, or one that never waits,
 * would fill the host's memory long before its time is up.
 */
const MOST_CALLS = 10_000;

interface Child {
  readonly handle: OpRunnerChildHandle;
  readonly ready: Promise<void>;
}

interface Run {
  readonly facade: OpFacade;
  readonly finish: (envelope: OpEnvelope) => void;
}

/** Runs bodies in one process for all apps, started at the first run. Killing it is the only way to end a run early. */
export class ProcessOpExecutor implements OpExecutor {
  readonly #options: Required<ProcessOpExecutorOptions>;
  readonly #runs = new Map<string, Run>();
  #child: Child | undefined;
  #callsInService = 0;

  constructor(options: ProcessOpExecutorOptions) {
    this.#options = { bootTimeoutMs: 15_000, memoryLimit: 1024 ** 3, memoryCheckMs: 250, ...options };
  }

  async run({ signal, params, scope, ...request }: OpRunRequest, facade: OpFacade): Promise<OpEnvelope> {
    if (signal?.aborted) return failure(abortText(signal));
    const child = await this.#readyChild();
    // The signal may have fired while the runner started.
    if (signal?.aborted) return failure(abortText(signal));

    const id = randomUUID();
    return new Promise(resolve => {
      const abort = () => this.#tearDown(`op '${request.opName}' aborted: ${abortText(signal)}`);
      signal?.addEventListener('abort', abort, { once: true });
      const finish = (envelope: OpEnvelope) => {
        this.#runs.delete(id);
        signal?.removeEventListener('abort', abort);
        resolve(envelope);
      };
      this.#runs.set(id, { facade, finish });
      child.handle.postMessage({ t: 'run', id, ...request, params: writeJson(params), scope: JSON.stringify(scope) });
    });
  }

  close(): void {
    this.#tearDown('executor closed');
  }

  async #readyChild(): Promise<Child> {
    for (;;) {
      this.#child ??= this.#start();
      const child = this.#child;
      try {
        await child.ready;
      } catch (error) {
        this.#discard(child);
        throw error;
      }
      // Another run's abort may have ended it in the meantime.
      if (child === this.#child) return child;
    }
  }

  #start(): Child {
    const handle = this.#options.spawn();
    const { promise: ready, resolve, reject } = Promise.withResolvers<void>();
    const tooLate = () => reject(new Error('op runner child did not become ready'));
    const bootTimer = setTimeout(tooLate, this.#options.bootTimeoutMs);
    const child: Child = { handle, ready };
    handle.onMessage(message => {
      if (isMessage(message, 'ready')) {
        clearTimeout(bootTimer);
        resolve();
      } else this.#receive(child, message);
    });
    handle.onExit((code, signal) => {
      clearTimeout(bootTimer);
      const how = `(code=${code}, signal=${signal})`;
      reject(new Error(`op runner child exited ${how}`));
      if (child !== this.#child) return;
      this.#child = undefined;
      this.#failRuns(`op runner process exited unexpectedly ${how}`);
    });
    ready.then(
      () => this.#watchMemory(child),
      () => {},
    );
    return child;
  }

  #receive(child: Child, message: unknown): void {
    if (isMessage(message, 'done')) this.#runs.get(message.id)?.finish(readEnvelope(message.envelope));
    else if (isMessage(message, 'dispatch')) void this.#dispatch(child, message);
  }

  async #dispatch(child: Child, { id, callId, method, params }: Message<'dispatch'>): Promise<void> {
    const run = this.#runs.get(id);
    if (!run) return;
    const envelope = await this.#serve(run.facade, method, params);
    if (child === this.#child) child.handle.postMessage({ t: 'dispatch-result', callId, envelope });
  }

  async #serve(facade: OpFacade, method: string, params: string | undefined): Promise<string> {
    if (this.#callsInService >= MOST_CALLS) return JSON.stringify(failure('Too many calls are waiting for an answer.'));
    this.#callsInService++;
    try {
      return await answerCall(facade, method, params);
    } finally {
      this.#callsInService--;
    }
  }

  /** The engine's own limit doesn't count buffers, which can fill the machine. */
  async #watchMemory(child: Child): Promise<void> {
    const { memoryLimit, memoryCheckMs } = this.#options;
    while (child === this.#child) {
      const used = await child.handle.residentMemory?.();
      if (used === undefined) return;
      if (used > memoryLimit && child === this.#child) this.#tearDown('op runner process used too much memory');
      await sleep(memoryCheckMs, undefined, { ref: false });
    }
  }

  #tearDown(reason: string): void {
    const child = this.#child;
    this.#child = undefined;
    this.#failRuns(reason);
    if (child) this.#discard(child);
  }

  #discard(child: Child): void {
    if (child === this.#child) this.#child = undefined;
    try {
      child.handle.kill();
    } catch {
      // It is gone already.
    }
  }

  #failRuns(reason: string): void {
    for (const run of [...this.#runs.values()]) run.finish(failure(reason));
  }
}

const failure = (error: string): OpEnvelope => ({ ok: false, error });

function abortText(signal: AbortSignal | undefined): string {
  const reason: unknown = signal?.reason;
  if (Error.isError(reason)) return reason.message;
  return typeof reason === 'string' ? reason : 'aborted';
}

type Message<T extends RunnerMessage['t']> = Extract<RunnerMessage, { t: T }>;

const TEXTS: { readonly [T in RunnerMessage['t']]: readonly string[] } = {
  ready: [],
  dispatch: ['id', 'callId', 'method'],
  done: ['id', 'envelope'],
};

function isMessage<T extends RunnerMessage['t']>(message: unknown, t: T): message is Message<T> {
  if (typeof message !== 'object' || message === null) return false;
  const fields = message as Record<string, unknown>;
  const { params } = fields;
  return (
    fields.t === t &&
    TEXTS[t].every(name => typeof fields[name] === 'string') &&
    (params === undefined || typeof params === 'string')
  );
}
