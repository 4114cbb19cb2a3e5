/*
 * Runs an app's operation by preparing it, handing its body to the executor with a facade for host
 * calls, and turning the envelope into a result or an error. Nested calls come back through the
 * same private method with the access of their caller. Each run has one time limit, which also
 * covers calls that outlast the body. Work for the service goes through the optional cloud hooks,
 * and routes without an override here get a desktop answer or a refusal.
 */
import { ExpectedError } from '#infra/errors.ts';
import { runSessionNaming } from '#modules/apps/sessions/naming/session-naming.ts';
import type { SessionNamingRequest, TitleStep } from '#modules/apps/sessions/naming/types.ts';
import type { AccessContext } from '#platform/dsl/access/access.ts';
import type { ControlPlane, ScheduledRunResult, ScheduledTaskRef } from '#platform/operations/control-plane.ts';
import type { OpEnvelope, OpExecRequest } from '#platform/operations/op-exec.ts';
import { dialogMs } from '#platform/operations/platform/rarezaz/file-dialogs.ts';
import { type ControlRoute, routedClass } from '../routes.ts';
import type { LocalCloudHooks } from './cloud-hooks.ts';
import {
  completeOpExec,
  displayScopeOf,
  type OpExecScope,
  opExecBudgetMs,
  opExecTimeoutError,
  prepareOpExec,
  startTimeLimit,
  TIMED_OUT,
} from './op-execution.ts';
import type { OpExecutor } from './op-executor.ts';
import { isCloudServedPlatformOp, LocalOpFacade } from './op-facade.ts';
import { UNSUPPORTED_ON_RAREZAZ } from './unsupported.ts';
import { VmOpExecutor } from './vm-op-executor.ts';

export interface LocalControlPlaneOptions {
  readonly executor?: OpExecutor | undefined;
  readonly cloud?: LocalCloudHooks | undefined;
}

/** Runs apps' own operations on this device. Agent turns run in the service, so none is ever live here. */
export class LocalControlPlane extends routedClass((_, route) => desktopFallback(route)) implements ControlPlane {
  readonly #executor: OpExecutor;
  readonly #cloud: LocalCloudHooks;

  /**
   * The defaults also apply when a field is given as `undefined`, which the options type allows.
   */
  constructor({ executor = new VmOpExecutor(), cloud = {} }: LocalControlPlaneOptions = {}) {
    super();
    this.#executor = executor;
    this.#cloud = cloud;
  }

  /**
   * Drops no checks: `nestedAccess` is left out, so a call from outside can't pass itself off as
   * nested.
   */
  override execOp(request: OpExecRequest): Promise<unknown> {
    return this.#exec(request);
  }

  async #exec(request: OpExecRequest, nestedAccess?: AccessContext): Promise<unknown> {
    const { tenantId, appId, operationName, params, ctx } = request;
    const { op, body, codeHash, scope } = await prepareOpExec(request, { nestedAccess });
    // A nested call skips the callers rule and inherits its caller's access.
    const nested = (name: string, nestedParams: unknown, readOnly: boolean) =>
      this.#exec({ tenantId, appId, operationName: name, params: nestedParams, readOnly, ctx }, scope.access);
    const timeout = new AbortController();
    // Time spent in the app's file dialogs is reported through the callback, so it can be left out
    // of the budget.
    const within = startTimeLimit(opExecBudgetMs(request), () => dialogMs(appId));
    const run = this.#executor.run(
      {
        opName: operationName,
        appId,
        body,
        codeHash,
        params,
        scope: displayScopeOf(scope),
        signal: timeout.signal,
        // Uses the same limit as the run, so late calls get only what remains of the budget. The
        // signal then aborts whether they ended or ran out of time.
        async onLateCalls(ended) {
          await within(ended);
          timeout.abort();
        },
      },
      new LocalOpFacade(scope, nested, this.#cloud),
    );
    const envelope = await within(run);
    // The executor may still be working at this point. Aborting tells it to stop, and the caller
    // gets the timeout error without waiting for it.
    if (envelope === TIMED_OUT) {
      const error = opExecTimeoutError(operationName);
      timeout.abort(error);
      throw error;
    }
    return completeOpExec(request, op, envelope);
  }

  /** Handles a direct call to a built-in operation that the service implements. Errors are returned as envelopes. */
  async dispatchCloudServedOp(
    method: string,
    params: unknown,
    scope: Pick<OpExecScope, 'tenantId' | 'appId' | 'sessionId' | 'userId'>,
  ): Promise<OpEnvelope> {
    // This check rejects the promise instead of returning an envelope.
    if (!isCloudServedPlatformOp(method)) {
      throw new Error(`dispatchCloudServedOp: '${method}' is not a cloud-served platform op`);
    }
    // The facade requires a handler for nested operations, but a direct call has no body that
    // could make one.
    const refuseNestedOp = async () => {
      throw new Error('cloud-served platform ops do not nest custom ops');
    };
    return new LocalOpFacade({ ...scope, readOnly: false }, refuseNestedOp, this.#cloud).dispatch(method, params);
  }

  override async runScheduledTaskNow({ taskId, tenantId, appId }: ScheduledTaskRef): Promise<ScheduledRunResult> {
    // Imported lazily: the executor brings in the gateway, which the host must not load at startup.
    const { executeScheduledTask } = await import('#modules/apps/scheduled-tasks/executor.ts');
    const { runScheduledTaskManually } = await import('#modules/apps/scheduled-tasks/runs.ts');
    const result = await runScheduledTaskManually({
      taskId,
      appId,
      ownerId: tenantId,
      // Passing `this` makes the task use this instance, with its executor and hooks.
      execute: task => executeScheduledTask({ task, controlPlane: this }),
    });
    // A task that didn't start has no outcome to read, so its result is returned unchanged.
    if (!result.started) return result;
    return { started: true, status: result.outcome.status, error: result.outcome.error ?? null };
  }

  override nameSession(request: SessionNamingRequest): Promise<{ name: string | null }> {
    const { nameSessionText } = this.#cloud;
    const llm: TitleStep = async ({ appId, locale = null }, contextText) => {
      // A missing hook yields `undefined`, which becomes 'skip'. Only 'named' carries a name;
      // 'skip' and 'error' are passed on as the kind.
      const answer = (await nameSessionText?.({ appId, contextText, locale })) ?? { outcome: 'skip' };
      return answer.outcome === 'named' ? { kind: 'named', name: answer.name } : { kind: answer.outcome };
    };
    return runSessionNaming(request, { llm });
  }
}

/** Stream methods throw synchronously, not on the first iteration. */
function desktopFallback({ method, stream, onDesktop }: ControlRoute): unknown {
  // Checked first, so a route with a desktop answer isn't refused, even though its turns run
  // elsewhere.
  if (onDesktop) return Promise.resolve(onDesktop());
  const message = `${method} is not available on the desktop host (runs in the cloud)`;
  const refusal = new ExpectedError(message, UNSUPPORTED_ON_RAREZAZ);
  if (stream) throw refusal;
  return Promise.reject(refusal);
}
