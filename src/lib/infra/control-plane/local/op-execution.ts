// The steps before and after running an app's own operation: authorization, and turning the envelope into a result or
// an error.
import { ownField } from '#base/records.ts';
import { withTimeout } from '#base/with-timeout.ts';
import { ExpectedError, markAppError, markExpected } from '#infra/errors.ts';
import { sha256Hex } from '#infra/sha256.ts';
import { loadEffectiveSpec } from '#modules/apps/load.ts';
import { resolveAccessContext } from '#modules/apps/members/access-resolution.ts';
import {
  type AccessContext,
  compileAccessPolicy,
  describeSubject,
  subjectAllows,
} from '#platform/dsl/access/access.ts';
import type { AppOperationSpec } from '#platform/dsl/document/operations.ts';
import type { OpEnvelope, OpExecContext, OpExecRequest } from '#platform/operations/op-exec.ts';
import { validateOperationBody } from '#platform/operations/operation-body.ts';
import type { DisplayScope } from './op-executor.ts';
import { validateAgainstSchema } from './result-schema.ts';

export const OP_EXEC_TIMEOUT_MS = 120_000;
export const SCHEDULED_OP_EXEC_TIMEOUT_MS = 240_000;

/** The host-side state of one run. The body only sees the `DisplayScope` derived from it. */
export interface OpExecScope extends OpExecContext {
  readonly tenantId: string;
  readonly appId: string;
  readonly readOnly: boolean;
}

export interface PreparedOp {
  readonly op: AppOperationSpec;
  readonly body: string;
  readonly codeHash: string;
  readonly scope: OpExecScope & { readonly access: AccessContext };
}

const appError = (message: string): Error => markAppError(new Error(message));

/** Looks up the operation and authorizes the call. A nested call passes its caller's access. */
export async function prepareOpExec(
  { tenantId, appId, operationName, readOnly = false, ctx }: OpExecRequest,
  { nestedAccess }: { readonly nestedAccess?: AccessContext | undefined } = {},
): Promise<PreparedOp> {
  const spec = await loadEffectiveSpec(tenantId, appId, ctx);
  if (!spec) throw appError(`app ${appId} not found`);
  const op = ownField(spec.operations, operationName);
  if (!op || op.enabled === false) throw appError(`operation '${operationName}' not in app spec (or disabled)`);

  const { sessionId, viewer, meter, scheduled, agentCall } = ctx;
  const resolveAccess = () => resolveAccessContext({ ...ctx, tenantId, appId }, compileAccessPolicy(spec));
  const base = nestedAccess ?? notElevated(ctx.access ?? (await resolveAccess()));
  const rule = ownField(base.policy.operations, operationName);
  if (!nestedAccess && rule?.callers && !subjectAllows(rule.callers, base)) {
    const message = `operation '${operationName}' can only be called by ${describeSubject(rule.callers)}`;
    throw new ExpectedError(message, 'operation_access_denied');
  }

  const effect = op.effect ?? 'write';
  if (readOnly && effect !== 'read') {
    throw appError(`operation '${operationName}' is effect='${effect}' and cannot be called from an inner agent`);
  }
  const body = (op.body ?? '').trim();
  if (body === '') throw appError(`op '${operationName}' has no body`);
  const check = validateOperationBody(body);
  if (!check.ok) throw appError(`op body failed validation: ${check.error}`);

  const scope = {
    tenantId,
    appId,
    sessionId,
    userId: viewer?.kind === 'user' ? viewer.id : undefined,
    viewer,
    readOnly,
    meter,
    scheduled,
    ...(agentCall && { agentCall }),
    access: { ...base, elevated: base.elevated === true || rule?.runAs === 'app' },
  };
  return { op, body, codeHash: sha256Hex(body), scope };
}

const notElevated = (access: AccessContext): AccessContext => ({ ...access, elevated: false });

/** Returns the run's result or throws its error. */
export function completeOpExec(
  { operationName }: Pick<OpExecRequest, 'operationName'>,
  { outputSchema }: Pick<AppOperationSpec, 'outputSchema'>,
  envelope: OpEnvelope,
): unknown {
  if (!envelope.ok) {
    const failure: Error & { code?: string } = new Error(envelope.error || `operation '${operationName}' failed`);
    if (envelope.code) failure.code = envelope.code;
    throw envelope.expected === true ? markExpected(failure) : markAppError(failure);
  }
  if (!outputSchema) return envelope.value;
  const result = validateAgainstSchema(outputSchema, envelope.value);
  if (!result.ok) throw appError(`op '${operationName}' output failed schema (${result.error})`);
  return result.value;
}

export function displayScopeOf({ tenantId, appId, sessionId, userId, viewer, access }: OpExecScope): DisplayScope {
  const isOwner = access?.isOwner ?? (viewer?.kind === 'user' && viewer.id === tenantId);
  return {
    tenantId,
    appId,
    sessionId,
    userId,
    viewer: viewer
      ? { kind: viewer.kind, id: viewer.kind === 'user' ? viewer.id : null, isOwner, roles: access?.roles ?? [] }
      : null,
  };
}

export const opExecBudgetMs = ({ ctx }: Pick<OpExecRequest, 'ctx'>): number =>
  ctx.scheduled ? SCHEDULED_OP_EXEC_TIMEOUT_MS : OP_EXEC_TIMEOUT_MS;

export const opExecTimeoutError = (operationName: string): Error => appError(`operation '${operationName}' timed out`);

export const TIMED_OUT = Symbol('timed out');

/** With a dialog open, the time that is left stays the same, and may be next to nothing. */
const MIN_WAIT_MS = 1000;

/**
 * Starts the clock of a run, and returns the function that waits for its work until the time is up. `userMs` tells how
 * long the user has been in the app's dialogs so far: meanwhile the clock stands still.
 */
export function startTimeLimit(milliseconds: number, userMs: () => number) {
  const now = () => performance.now() - userMs();
  const end = now() + milliseconds;
  return async <T>(work: Promise<T>): Promise<T | typeof TIMED_OUT> => {
    // Timers can be a fraction of a millisecond early.
    for (let left = end - now(); left >= 1; left = end - now()) {
      const result = await withTimeout(Math.max(left, MIN_WAIT_MS), work, TIMED_OUT);
      if (result !== TIMED_OUT) return result;
    }
    return TIMED_OUT;
  };
}
