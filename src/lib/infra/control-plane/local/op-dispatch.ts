// Dispatches a body's calls to platform operations.
import { fieldAt } from '#base/records.ts';
import type { AccessContext } from '#platform/dsl/access/access.ts';
import { PLATFORM_OPERATION_FACTS } from '#platform/dsl/platform-operations.ts';
import { callOperation } from '#platform/operations/app-data/run-app-task.ts';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import { PLATFORM_BY_NAME } from '#platform/operations/registry.ts';
import type { OpExecScope } from './op-execution.ts';

/** Runs another of the app's operations for a body and returns its result. */
export type ExecCustomOp = (
  name: string,
  params: unknown,
  readOnly: boolean,
  access: AccessContext | undefined,
) => Promise<unknown>;

/** The operations an agent's run may call. Reads on the device are further limited to what the user granted. */
export const READ_ONLY_PLATFORM_OPS: ReadonlySet<string> = new Set(
  PLATFORM_OPERATION_FACTS.filter(({ effect, servedBy }) => effect === 'read' && servedBy === 'host').map(
    ({ name }) => name,
  ),
);

export const refusedAsReadOnly = (method: string): OpEnvelope => ({
  ok: false,
  error: `read-only operation cannot call side-effecting operation '${method}'`,
});

/** Throws whatever the called operation throws. The value is serialized later, by `answerCall`. */
export async function dispatchOpCall(
  { readOnly, ...context }: OpExecScope,
  method: string,
  params: unknown,
  execCustomOp: ExecCustomOp,
): Promise<OpEnvelope> {
  if (method === 'app.execOp') {
    const name = fieldAt(params, 'operationName');
    if (typeof name !== 'string' || name === '') return { ok: false, error: 'bad app.execOp operationName' };
    return { ok: true, value: await execCustomOp(name, fieldAt(params, 'params'), readOnly, context.access) };
  }
  if (readOnly && !READ_ONLY_PLATFORM_OPS.has(method)) return refusedAsReadOnly(method);
  const operation = PLATFORM_BY_NAME.get(method);
  if (!operation) return { ok: false, error: `unknown platform operation '${method}'` };
  return { ok: true, value: await callOperation(operation, params, { ...context, forwardsJson: true }) };
}
