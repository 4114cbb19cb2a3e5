// Invokes an operation by name: a built-in one, or else one of the app's own.
import type { AppCaller } from '#modules/apps/load.ts';
import { timeAndLog } from '#modules/apps/logs/session-logs.ts';
import type { AppSpec } from '../dsl/document/app-spec.ts';
import { callOperation } from './app-data/run-app-task.ts';
import { loadAppOperations } from './app-operations.ts';
import type { OperationContext, OperationDefinition } from './operation.ts';
import { PLATFORM_BY_NAME } from './registry.ts';

export class OperationNotFoundError extends Error {
  override readonly name = 'OperationNotFoundError';

  constructor(operation: string, appId: string) {
    super(`Operation '${operation}' not found for app ${appId}`);
  }
}

/** Calls made in a session are written to its log, whether they succeed or fail. */
export async function invokeOperation(name: string, params: unknown, context: OperationContext): Promise<unknown> {
  const { tenantId, appId, sessionId } = context;
  if (sessionId === undefined) return invokeUnlogged(name, params, context);
  const toLog = PLATFORM_BY_NAME.get(name)?.toLog ?? (value => value);
  const payload = { operation: name, params: toLog(params) };
  const entry = { tenantId, appId, sessionId, kind: 'operation.call', payload } as const;
  return timeAndLog(entry, () => invokeUnlogged(name, params, context), toLog);
}

export async function invokeUnlogged(name: string, params: unknown, context: OperationContext): Promise<unknown> {
  const { tenantId, appId, specOverride } = context;
  return callOperation(await resolveOperationForApp(tenantId, appId, name, context, specOverride), params, context);
}

/** Built-in operations take precedence over the app's own. */
export async function resolveOperationForApp(
  tenantId: string,
  appId: string,
  name: string,
  caller?: AppCaller,
  specOverride?: AppSpec,
): Promise<OperationDefinition> {
  const builtIn = PLATFORM_BY_NAME.get(name);
  if (builtIn) return builtIn;
  const own = await loadAppOperations(tenantId, appId, caller, specOverride);
  const operation = own.find(record => record.name === name);
  if (!operation) throw new OperationNotFoundError(name, appId);
  return operation;
}
