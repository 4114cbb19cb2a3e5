import { appOrExpectedErrorBody, sanitizeError } from '#infra/errors.ts';
import { PLATFORM_OPERATION_FACTS } from '#platform/dsl/platform-operations.ts';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { LocalCloudHooks } from './cloud-hooks.ts';
import { dispatchOpCall, type ExecCustomOp, refusedAsReadOnly } from './op-dispatch.ts';
import type { OpExecScope } from './op-execution.ts';
import type { OpFacade } from './op-executor.ts';
import { unsupportedOnRarezaz } from './unsupported.ts';

/** Served by the service if a cloud hook is configured, otherwise on the device. */
export const CLOUD_PREFERRED_PLATFORM_OPS: ReadonlySet<string> = new Set(['platform.geo.geocode']);

/** Served by the service or not at all. */
export const CLOUD_ONLY_PLATFORM_OPS: ReadonlySet<string> = new Set(
  PLATFORM_OPERATION_FACTS.filter(
    ({ name, servedBy }) => servedBy === 'service' && !CLOUD_PREFERRED_PLATFORM_OPS.has(name),
  ).map(({ name }) => name),
);

export const isCloudServedPlatformOp = (name: string): boolean =>
  CLOUD_ONLY_PLATFORM_OPS.has(name) || CLOUD_PREFERRED_PLATFORM_OPS.has(name);

/** Routes one run's calls: forwards each to the service, refuses it or runs it locally. */
export class LocalOpFacade implements OpFacade {
  readonly #scope: OpExecScope;
  readonly #execCustomOp: ExecCustomOp;
  readonly #hooks: LocalCloudHooks;

  constructor(scope: OpExecScope, execCustomOp: ExecCustomOp, hooks: LocalCloudHooks = {}) {
    this.#scope = scope;
    this.#execCustomOp = execCustomOp;
    this.#hooks = hooks;
  }

  async dispatch(method: string, params: unknown): Promise<OpEnvelope> {
    try {
      return await this.#answer(method, params);
    } catch (error) {
      // Internal errors go to the host's log; the body only gets a reference id.
      return appOrExpectedErrorBody(error) ?? { ok: false, error: sanitizeError('local-op-facade', error).message };
    }
  }

  async #answer(method: string, params: unknown): Promise<OpEnvelope> {
    if (isCloudServedPlatformOp(method)) {
      const cloudOnly = CLOUD_ONLY_PLATFORM_OPS.has(method);
      if (cloudOnly && this.#scope.readOnly) return refusedAsReadOnly(method);
      if (this.#hooks.dispatchPlatformOp) return this.#hooks.dispatchPlatformOp(method, params, this.#scope);
      if (cloudOnly) throw unsupportedOnRarezaz(method);
    }
    return dispatchOpCall(this.#scope, method, params, this.#execCustomOp);
  }
}
