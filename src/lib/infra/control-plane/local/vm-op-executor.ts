import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import { OpSandbox } from '../sandbox/op-sandbox.ts';
import { answerCall } from './answer-call.ts';
import { readEnvelope, writeJson } from './json-text.ts';
import type { OpExecutor, OpFacade, OpRunRequest } from './op-executor.ts';
import { ignoreRejectionsOfContexts } from './stray-rejections.ts';

/** Runs bodies in `vm` contexts of this process. The context is the only isolation, and a loop can't be stopped. */
export class VmOpExecutor implements OpExecutor {
  readonly #sandbox: OpSandbox;

  constructor({ maxCached }: { readonly maxCached?: number } = {}) {
    this.#sandbox = new OpSandbox(maxCached);
    ignoreRejectionsOfContexts();
  }

  async run(request: OpRunRequest, facade: OpFacade): Promise<OpEnvelope> {
    const { opName, appId, body, codeHash, params, scope } = request;
    const run = { opName, appId, body, codeHash, params: writeJson(params), scope: JSON.stringify(scope) };
    return readEnvelope(await this.#sandbox.run(run, (method, text) => answerCall(facade, method, text)));
  }
}
