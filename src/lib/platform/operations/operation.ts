// One form for every operation that the platform can run, built in or written by an app's author, and the one function
// that runs them.
import type { z } from 'zod';
import { asExpectedAppDataError } from '#infra/db/constraint-errors.ts';
import { ExpectedError } from '#infra/errors.ts';
import type { PlatformOperationFacts } from '#platform/dsl/platform-operations.ts';
import type { AppSpec } from '../dsl/document/app-spec.ts';
import type { ControlPlane } from './control-plane.ts';
import type { OpExecContext } from './op-exec.ts';

/** For whom, and in which app, an operation runs. */
export interface OperationContext extends OpExecContext {
  /** The owner of the app, who owns all that it stores. */
  readonly tenantId: string;
  readonly appId: string;
  /** Where an app's own operations are looked up instead of in its stored document. */
  readonly specOverride?: AppSpec | undefined;
  /** What runs an app's own operations instead of the process's control plane. */
  readonly controlPlane?: Pick<ControlPlane, 'execOp'> | undefined;
}

/** The part of an operation that does the work. */
export interface OperationWork<Params = unknown, Result = unknown> {
  /** What an agent reads of the operation when it may call it. */
  readonly description: string;
  readonly paramsSchema: z.ZodType<Params>;
  readonly outputSchema?: z.ZodType<Result>;
  /** A method, so that work with exact parameters also counts as work with any. */
  handler(params: Params, context: OperationContext): Promise<unknown>;
  /** What logs keep of parameters and result, where these may hold what nobody else should read. */
  readonly toLog?: (value: unknown) => unknown;
}

/** One operation, built in or an app's own. An absent `effect` counts as `write`. */
export interface OperationDefinition
  extends OperationWork,
    Partial<Pick<PlatformOperationFacts, 'effect' | 'agentSafe' | 'since' | 'targets'>> {
  readonly name: string;
}

/** Gives a handler the exact type of its parameters. */
export function defineOperation<Params, Result>(work: OperationWork<Params, Result>): OperationWork<Params, Result> {
  return work;
}

export function getOperationEffect(operation: Pick<OperationDefinition, 'effect'>): 'read' | 'write' {
  return operation.effect ?? 'write';
}

/** Whether an agent may call the operation on the device. */
export function isAgentSafeOperation(operation: Pick<OperationDefinition, 'effect' | 'agentSafe'>): boolean {
  return getOperationEffect(operation) === 'read' && operation.agentSafe !== false;
}

export class OperationParamsError extends ExpectedError {
  constructor(message: string) {
    super(message, 'invalid_params');
    this.name = 'OperationParamsError';
  }
}

const MAX_ISSUES = 6;

export function formatParamsError(error: z.ZodError): string {
  const issues = error.issues.slice(0, MAX_ISSUES);
  return issues.map(({ path, message }) => `${path.join('.') || '(root)'}: ${message}`).join('; ');
}

/** Validates the parameters, runs the handler and holds its result to the declared schema. */
export async function runOperation(
  operation: OperationDefinition,
  rawParams: unknown,
  context: OperationContext,
): Promise<unknown> {
  const params = operation.paramsSchema.safeParse(rawParams);
  if (!params.success) {
    throw new OperationParamsError(`Invalid params for ${operation.name}: ${formatParamsError(params.error)}`);
  }

  let result: unknown;
  try {
    result = await operation.handler(params.data, context);
  } catch (failure) {
    throw asExpectedAppDataError(failure) ?? failure;
  }

  if (!operation.outputSchema) return result;
  const output = operation.outputSchema.safeParse(result);
  if (output.success) return output.data;
  const issue = output.error.issues[0];
  const where = issue?.path.join('.') || '<root>';
  throw new Error(`op '${operation.name}' output failed schema (${where}: ${issue?.message || 'invalid'})`);
}
