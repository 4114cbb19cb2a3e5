import { OP_MODULE_WRAPPER_VERSION } from '#platform/operations/op-module/context-script.ts';
import { type BodyContext, createBodyContext } from './body-context.ts';
import type { HostMessage, Json } from './runner-messages.ts';

/** A run request. Its inputs stay JSON strings until they are parsed inside the body's context. */
export type SandboxRun = Omit<Extract<HostMessage, { t: 'run' }>, 't' | 'id'>;
export type SandboxDispatch = (method: string, params: Json | undefined) => Promise<Json>;

interface Run {
  readonly context: BodyContext;
  readonly maxTextLength: number;
  readonly dispatch: SandboxDispatch;
  readonly finish: (envelope: Json) => void;
}

/** Runs bodies in `vm` contexts, cached per app and body. */
export class OpSandbox {
  readonly #maxCached: number;
  readonly #contexts = new Map<string, BodyContext>();
  readonly #runs = new Map<number, Run>();
  #runCount = 0;

  constructor(maxCached = 256) {
    this.#maxCached = maxCached;
  }

  /** Resolves with the run's result envelope. */
  run(request: SandboxRun, dispatch: SandboxDispatch): Promise<Json> {
    return new Promise(finish => {
      let context: BodyContext;
      try {
        context = this.#contextFor(request);
      } catch (error) {
        return finish(failure(messageOf(error)));
      }
      const run = ++this.#runCount;
      this.#runs.set(run, { context, maxTextLength: request.maxTextLength, dispatch, finish });
      context.startRun(run, request.params, request.scope);
    });
  }

  #contextFor({ appId, opName, body, codeHash }: SandboxRun): BodyContext {
    const key = `${codeHash}:${OP_MODULE_WRAPPER_VERSION}:${appId}`;
    const cached = this.#contexts.get(key);
    if (cached) return cached;
    const created = createBodyContext(body, `${appId}/${opName}`, {
      onCall: (run, call, method, params) => void this.#call(run, call, method, params),
      onDone: (id, envelope) => {
        const run = this.#runs.get(id);
        run?.finish(envelope.length > run.maxTextLength ? failure('The result is too large.') : envelope);
        this.#runs.delete(id);
      },
    });
    const [oldest] = this.#contexts.keys();
    if (oldest !== undefined && this.#contexts.size >= this.#maxCached) this.#contexts.delete(oldest);
    this.#contexts.set(key, created);
    return created;
  }

  /** Ignores calls from a finished run, which a leftover timer may still make. */
  async #call(id: number, call: number, method: string, params: Json | undefined): Promise<void> {
    const run = this.#runs.get(id);
    if (!run) return;
    const tooLong =
      Math.max(method.length, params?.length ?? 0) > run.maxTextLength && failure('The parameters are too large.');
    run.context.answerCall(id, call, tooLong || (await run.dispatch(method, params)));
  }
}

const failure = (error: string): Json => JSON.stringify({ ok: false, error });

/** An unvalidated body can throw any value while it is evaluated. */
function messageOf(error: unknown): string {
  const message = error instanceof Error ? error.message : undefined;
  return message ?? 'The operation body could not be evaluated.';
}
