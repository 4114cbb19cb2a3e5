import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { HostMessage, RunnerMessage } from '../sandbox/runner-messages.ts';
import { answerCall } from './answer-call.ts';
import { DEFAULT_SIZE_LIMITS, measure, readEnvelope, type SizeLimits, writeJson } from './json-text.ts';
import type { OpExecutor, OpFacade, OpRunRequest } from './op-executor.ts';

/** The executor's handle to a runner process. */
export interface OpRunnerChildHandle {
  /** Resolves once the message is flushed to the runner, or the runner has exited. */
  postMessage(message: HostMessage): Promise<void>;
  /** Messages are untrusted: a body may have compromised the runner. */
  onMessage(listener: (message: unknown) => void): void;
  onExit(listener: (code: number | null, signal: string | null) => void): void;
  /** Does nothing if the process has already exited. */
  kill(): void;
  /** The process's resident set size in bytes, or undefined if it can't be read. */
  residentMemory?(): Promise<number | undefined>;
}

export interface ProcessOpExecutorOptions extends Partial<SizeLimits> {
  readonly spawn: () => OpRunnerChildHandle;
  readonly bootTimeoutMs?: number;
  readonly memoryLimit?: number;
  readonly memoryCheckMs?: number;
}

/** Estimated overhead of one call in bytes, on top of its strings. */
const CALL_OVERHEAD_BYTES = 20_000;

interface Child {
  readonly handle: OpRunnerChildHandle;
  readonly ready: Promise<void>;
  readonly runs: Map<string, Run>;
  /** Resolves when the most recently queued call may start. */
  turn: Promise<void> | undefined;
}

interface Run {
  readonly facade: OpFacade;
  /** Resolves when all of this run's calls so far have started. */
  callsStarted: Promise<void> | undefined;
  /** Gives the caller its result, while calls that the body didn't await go on. */
  readonly answer: (envelope: OpEnvelope) => void;
  /** Ends the run, with this result if the caller has none yet. */
  readonly finish: (envelope: OpEnvelope) => void;
}

/** Runs one app's bodies in a child process, spawned on first use. Killing it is the only way to abort a run. */
export class ProcessOpExecutor implements OpExecutor {
  readonly #options: Required<ProcessOpExecutorOptions>;
  /**
   * Bytes buffered in the host: pending calls, and messages the runner hasn't read yet. Without a cap, a recursive
   * operation or one that never reads its responses would exhaust the host's memory long before its timeout.
   */
  #reservedBytes = 0;
  #child: Child | undefined;

  constructor(options: ProcessOpExecutorOptions) {
    this.#options = {
      bootTimeoutMs: 15_000,
      memoryLimit: 1024 ** 3,
      memoryCheckMs: 250,
      ...DEFAULT_SIZE_LIMITS,
      ...options,
    };
  }

  async run({ signal, onLateCalls, params, scope, ...request }: OpRunRequest, facade: OpFacade): Promise<OpEnvelope> {
    const { maxTextLength } = this.#options;
    const message = { ...request, params: writeJson(params), scope: JSON.stringify(scope), maxTextLength };
    if ((message.params?.length ?? 0) > maxTextLength) return failure('The parameters are too large.');
    if (signal?.aborted) return failure(abortText(signal));
    const child = await this.#readyChild();
    // The signal may have fired while the runner started.
    if (signal?.aborted) return failure(abortText(signal));
    if (child !== this.#child) return CLOSED;
    const size = message.body.length + (message.params?.length ?? 0);
    if (!this.#reserve(size)) return BUFFER_FULL;
    const id = randomUUID();
    return new Promise(resolve => {
      const ended = Promise.withResolvers<void>();
      let isAnswered = false;
      const abort = () => {
        const outcome = failure(`op '${message.opName}' aborted: ${abortText(signal)}`);
        // Late calls aren't worth the other runs of the process.
        if (isAnswered) finish(outcome);
        else this.#tearDown(child, outcome);
      };
      signal?.addEventListener('abort', abort, { once: true });
      const answer = (envelope: OpEnvelope) => {
        if (isAnswered) return;
        isAnswered = true;
        resolve(envelope);
        onLateCalls?.(ended.promise);
      };
      const finish = (envelope: OpEnvelope) => {
        child.runs.delete(id);
        signal?.removeEventListener('abort', abort);
        resolve(envelope);
        ended.resolve();
      };
      child.runs.set(id, { facade, callsStarted: undefined, answer, finish });
      void child.handle.postMessage({ t: 'run', id, ...message }).then(() => this.#release(size));
    });
  }

  close(): void {
    if (this.#child) this.#tearDown(this.#child, CLOSED);
  }

  async #readyChild(): Promise<Child> {
    this.#child ??= this.#start();
    const child = this.#child;
    try {
      await child.ready;
      return child;
    } catch (error) {
      this.#tearDown(child, CLOSED);
      throw error;
    }
  }

  #start(): Child {
    const handle = this.#options.spawn();
    const { promise: ready, resolve, reject } = Promise.withResolvers<void>();
    const onBootTimeout = () => reject(new Error('op runner child did not become ready'));
    const bootTimer = setTimeout(onBootTimeout, this.#options.bootTimeoutMs);
    const child: Child = { handle, ready, runs: new Map(), turn: undefined };
    handle.onMessage(message => {
      if (isMessage(message, 'ready')) {
        clearTimeout(bootTimer);
        resolve();
      } else this.#receive(child, message);
    });
    handle.onExit((code, signal) => {
      clearTimeout(bootTimer);
      const exitStatus = `(code=${code}, signal=${signal})`;
      reject(new Error(`op runner child exited ${exitStatus}`));
      this.#forget(child, failure(`op runner process exited unexpectedly ${exitStatus}`));
    });
    ready.then(
      () => this.#watchMemory(child),
      // `#readyChild` reports a failed start.
      () => {},
    );
    return child;
  }

  #receive(child: Child, message: unknown): void {
    if (isMessage(message, 'dispatch')) void this.#dispatch(child, message);
    else if (isMessage(message, 'done')) void this.#finish(child, message);
    else if (isMessage(message, 'end')) void this.#end(child, message);
  }

  /** Waits for the run's un-awaited calls to start, so that its caller sees their effects. */
  async #finish(child: Child, { id, envelope, hasLateCalls }: Message<'done'>): Promise<void> {
    const run = child.runs.get(id);
    if (!run) return;
    await run.callsStarted;
    const outcome = readEnvelope(envelope, this.#options);
    if (hasLateCalls) run.answer(outcome);
    else run.finish(outcome);
  }

  /** Follows "done", possibly at once, so it waits for the same. */
  async #end(child: Child, { id }: Message<'end'>): Promise<void> {
    const run = child.runs.get(id);
    await run?.callsStarted;
    run?.finish(CLOSED);
  }

  async #dispatch(child: Child, { id, callId, method, params }: Message<'dispatch'>): Promise<void> {
    const run = child.runs.get(id);
    if (!run) return;
    const respond = (envelope: string) => child.handle.postMessage({ t: 'dispatch-result', callId, envelope });
    const growth = params === undefined ? 0 : measure(params).growth;
    let reserved = CALL_OVERHEAD_BYTES + method.length + (params?.length ?? 0) + growth;
    if (!this.#reserve(reserved)) return respond(JSON.stringify(BUFFER_FULL));
    try {
      // Start each call in its own event-loop turn. A body can make thousands at once, which would starve the host's
      // windows and the run's own timeout.
      run.callsStarted = child.turn = nextTurnAfter(child.turn);
      await run.callsStarted;
      if (child.runs.get(id) !== run) return;
      const envelope = await answerCall(run.facade, method, params, this.#options);
      if (child !== this.#child) return;
      this.#release(growth);
      reserved -= growth;
      // `CALL_OVERHEAD_BYTES` already covers a normal response: a call that took effect must not be reported as failed.
      const excess = Math.max(0, envelope.length - CALL_OVERHEAD_BYTES);
      const fits = this.#reserve(excess);
      if (fits) reserved += excess;
      await respond(fits ? envelope : JSON.stringify(BUFFER_FULL));
    } finally {
      this.#release(reserved);
    }
  }

  /** Returns false if the bytes don't fit. */
  #reserve(size: number): boolean {
    if (this.#reservedBytes + size > this.#options.maxParsedBytes) return false;
    this.#reservedBytes += size;
    return true;
  }

  #release(size: number): void {
    this.#reservedBytes -= size;
  }

  /** V8's heap limit doesn't count ArrayBuffers, so poll the resident size as well. */
  async #watchMemory(child: Child): Promise<void> {
    const { memoryLimit, memoryCheckMs } = this.#options;
    while (child === this.#child) {
      const used = await child.handle.residentMemory?.();
      if (used === undefined) return;
      if (used > memoryLimit) this.#tearDown(child, failure('op runner process used too much memory'));
      await sleep(memoryCheckMs, undefined, { ref: false });
    }
  }

  #tearDown(child: Child, outcome: OpEnvelope): void {
    if (child !== this.#child) return;
    this.#forget(child, outcome);
    child.handle.kill();
  }

  /** Stops using the process and ends its runs with `outcome`. */
  #forget(child: Child, outcome: OpEnvelope): void {
    if (child === this.#child) this.#child = undefined;
    for (const run of child.runs.values()) run.finish(outcome);
  }
}

async function nextTurnAfter(turn: Promise<void> | undefined): Promise<void> {
  await turn;
  await nextTurn();
}

const failure = (error: string): OpEnvelope => ({ ok: false, error });
const CLOSED = failure('executor closed');
const BUFFER_FULL = failure('Too many or too large calls are waiting for an answer.');

function abortText(signal: AbortSignal | undefined): string {
  const reason: unknown = signal?.reason;
  if (Error.isError(reason)) return reason.message;
  return typeof reason === 'string' ? reason : 'aborted';
}

type Message<T extends RunnerMessage['t']> = Extract<RunnerMessage, { t: T }>;

const STRING_FIELDS: { readonly [T in RunnerMessage['t']]: readonly string[] } = {
  ready: [],
  dispatch: ['id', 'callId', 'method'],
  done: ['id', 'envelope'],
  end: ['id'],
};

function isMessage<T extends RunnerMessage['t']>(message: unknown, t: T): message is Message<T> {
  if (typeof message !== 'object' || message === null) return false;
  const fields = message as Record<string, unknown>;
  const { params } = fields;
  return (
    fields.t === t &&
    STRING_FIELDS[t].every(name => typeof fields[name] === 'string') &&
    (params === undefined || typeof params === 'string')
  );
}
