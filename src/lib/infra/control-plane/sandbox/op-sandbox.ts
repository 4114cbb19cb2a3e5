import { OP_MODULE_WRAPPER_VERSION } from '#platform/operations/op-module/context-script.ts';
import { type BodyContext, createBodyContext } from './body-context.ts';
import type { HostMessage, Json } from './runner-messages.ts';

/** A run request. Its inputs stay JSON strings until they are parsed inside the body's context. */
export type SandboxRun = Omit<Extract<HostMessage, { t: 'run' }>, 't' | 'id'>;
export type SandboxDispatch = (method: string, params: Json | undefined) => Promise<Json>;

export interface SandboxOutcome {
  readonly envelope: Json;
  /** If the body goes on with calls that it didn't await: resolves when none is left. */
  readonly lateCalls: Promise<void> | undefined;
}

interface Run {
  readonly context: BodyContext;
  readonly maxTextLength: number;
  readonly dispatch: SandboxDispatch;
  readonly finish: (outcome: SandboxOutcome) => void;
  readonly ended: PromiseWithResolvers<void>;
  /** The calls without an answer, and the body until it has finished. */
  pending: number;
}

/** Waits for all steps that a body can take by itself: `nextTick` runs after the promises' reactions. */
const untilIdle = () => new Promise<void>(resolve => process.nextTick(resolve));

/** Runs bodies in `vm` contexts, cached per app and body. */
export class OpSandbox {
  readonly #maxCached: number;
  readonly #contexts = new Map<string, BodyContext>();
  readonly #runs = new Map<number, Run>();
  #runCount = 0;

  constructor(maxCached = 256) {
    this.#maxCached = maxCached;
  }

  /** Aborting the run ignores its further calls, and its outcome. */
  run(request: SandboxRun, dispatch: SandboxDispatch, signal?: AbortSignal): Promise<SandboxOutcome> {
    return new Promise(finish => {
      let context: BodyContext;
      try {
        context = this.#contextFor(request);
      } catch (error) {
        return finish({ envelope: failure(messageOf(error)), lateCalls: undefined });
      }
      const run = ++this.#runCount;
      const ended = Promise.withResolvers<void>();
      this.#runs.set(run, { context, maxTextLength: request.maxTextLength, dispatch, finish, ended, pending: 1 });
      signal?.addEventListener('abort', () => this.#end(run), { once: true });
      context.startRun(run, request.params, request.scope);
    });
  }

  #contextFor({ appId, opName, body, codeHash }: SandboxRun): BodyContext {
    const key = `${codeHash}:${OP_MODULE_WRAPPER_VERSION}:${appId}`;
    const cached = this.#contexts.get(key);
    if (cached) return cached;
    const created = createBodyContext(body, `${appId}/${opName}`, {
      onCall: (run, call, method, params) => void this.#call(run, call, method, params),
      onDone: (run, envelope) => void this.#finish(run, envelope),
    });
    const [oldest] = this.#contexts.keys();
    if (oldest !== undefined && this.#contexts.size >= this.#maxCached) this.#contexts.delete(oldest);
    this.#contexts.set(key, created);
    return created;
  }

  /** Ignores calls from a run that has ended, which a leftover timer may still make. */
  async #call(id: number, call: number, method: string, params: Json | undefined): Promise<void> {
    const run = this.#runs.get(id);
    if (!run) return;
    const tooLong =
      Math.max(method.length, params?.length ?? 0) > run.maxTextLength && failure('The parameters are too large.');
    run.pending++;
    run.context.answerCall(id, call, tooLong || (await run.dispatch(method, params)));
    await this.#settle(id, run);
  }

  async #finish(id: number, result: Json): Promise<void> {
    const run = this.#runs.get(id);
    if (!run) return;
    const envelope = result.length > run.maxTextLength ? failure('The result is too large.') : result;
    await this.#settle(id, run);
    run.finish({ envelope, lateCalls: this.#runs.has(id) ? run.ended.promise : undefined });
  }

  /** Ends the run if this was the last thing pending, and leads to no further call. */
  async #settle(id: number, run: Run): Promise<void> {
    run.pending--;
    await untilIdle();
    if (run.pending === 0) this.#end(id);
  }

  #end(id: number): void {
    const run = this.#runs.get(id);
    if (!run) return;
    this.#runs.delete(id);
    run.context.endRun(id);
    run.ended.resolve();
  }
}

const failure = (error: string): Json => JSON.stringify({ ok: false, error });

/** An unvalidated body can throw any value while it is evaluated. */
function messageOf(error: unknown): string {
  const message = error instanceof Error ? error.message : undefined;
  return message ?? 'The operation body could not be evaluated.';
}
