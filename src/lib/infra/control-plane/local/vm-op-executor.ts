/*
 * Runs a body in this process: it turns the inputs into JSON text for the sandbox, answers the
 * body's host calls through the facade, and parses the envelope text that comes back.
 */
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import { OpSandbox } from '../sandbox/op-sandbox.ts';
import { answerCall } from './answer-call.ts';
import { DEFAULT_SIZE_LIMITS, readEnvelope, writeJson } from './json-text.ts';
import type { OpExecutor, OpFacade, OpRunRequest } from './op-executor.ts';
import { ignoreRejectionsOfContexts } from './stray-rejections.ts';

/** Runs bodies in `vm` contexts of this process. The context is the only isolation, and a loop can't be stopped. */
export class VmOpExecutor implements OpExecutor {
  readonly #sandbox: OpSandbox;

  constructor({ maxCached }: { readonly maxCached?: number } = {}) {
    this.#sandbox = new OpSandbox(maxCached);
    // Each executor may call this, since only the first call adds a listener.
    ignoreRejectionsOfContexts();
  }

  async run({ signal, onLateCalls, params, scope, ...request }: OpRunRequest, facade: OpFacade): Promise<OpEnvelope> {
    const limits = DEFAULT_SIZE_LIMITS;
    const texts = { params: writeJson(params), scope: JSON.stringify(scope), maxTextLength: limits.maxTextLength };
    const { envelope, lateCalls } = await this.#sandbox.run(
      { ...request, ...texts },
      (method, text) => answerCall(facade, method, text, limits),
      signal,
    );
    // Set only if the body finished with calls still pending. The caller hears of them before it
    // gets the envelope.
    if (lateCalls) onLateCalls?.(lateCalls);
    return readEnvelope(envelope, limits);
  }
}
