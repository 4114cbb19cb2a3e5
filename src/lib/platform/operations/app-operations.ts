// Adapts an app's own operations to the `OperationDefinition` shape. Their bodies run in the control plane.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { z } from 'zod';
import { errorMessage } from '#base/error-message.ts';
import { getControlPlane } from '#infra/control-plane/control-plane.ts';
import { type AppCaller, loadEffectiveSpec } from '#modules/apps/load.ts';
import type { AppSpec } from '../dsl/document/app-spec.ts';
import type { AppOperationSpec } from '../dsl/document/operations.ts';
import type { OperationDefinition } from './operation.ts';
import { tryCompile } from './operation-body.ts';

/** The operations of `specOverride`, or else of the document that the caller runs. */
export async function loadAppOperations(
  tenantId: string,
  appId: string,
  caller?: AppCaller,
  specOverride?: AppSpec,
): Promise<readonly OperationDefinition[]> {
  const spec = specOverride ?? (await loadEffectiveSpec(tenantId, appId, caller));
  if (!spec) return [];
  // Documents from the database are frozen and keep their identity until edited, so they work as cache keys.
  return Object.isFrozen(spec) ? recordsBySpec.getOrInsertComputed(spec, buildRecords) : buildRecords(spec);
}

const recordsBySpec = new WeakMap<AppSpec, Promise<readonly OperationDefinition[]>>();

async function buildRecords({ operations = {} }: AppSpec): Promise<readonly OperationDefinition[]> {
  const records: OperationDefinition[] = [];
  for (const [name, operation] of Object.entries(operations)) {
    if (operation.enabled === false) continue;
    // Compiling one takes up to 100 ms. Serve other apps in between.
    await nextTurn();
    try {
      records.push(toRecord(name, operation));
    } catch (error) {
      console.warn(`[kivo] app operation '${name}' failed to load: ${errorMessage(error)}`);
    }
  }
  return records;
}

function toRecord(name: string, operation: AppOperationSpec): OperationDefinition {
  const { description, effect = 'write', paramsSchema, body } = operation;
  tryCompile(body);
  return {
    name,
    description,
    effect,
    paramsSchema: buildParamsSchema(paramsSchema),
    async handler(params, { tenantId, appId, controlPlane, access, ...context }) {
      if (controlPlane) console.log(`[ulvo] custom_op ${JSON.stringify({ op: name, appId })}`);
      const { sessionId, userId, viewer, meter, scheduled, agentCall } = context;
      const { elevated: _, ...ownAccess } = access ?? {};
      const ctx = {
        sessionId,
        userId,
        viewer,
        meter,
        scheduled,
        ...(agentCall && { agentCall }),
        ...(access && { access: ownAccess as typeof access }),
      };
      return (controlPlane ?? getControlPlane()).execOp({ tenantId, appId, operationName: name, params, ctx });
    },
  };
}

const TYPES = new Map<string, z.ZodType>([
  ['string', z.string()],
  ['number', z.number()],
  ['boolean', z.boolean()],
  ['date', z.string()],
  ['array', z.array(z.unknown())],
  ['object', z.record(z.string(), z.unknown())],
]);
const ANYTHING = z.unknown().optional();

/** Builds a schema from type names such as "string". A trailing "?" makes a parameter optional. */
export function buildParamsSchema(typeNames: Readonly<Record<string, string>>): z.ZodType {
  const typeOf = (typeName: string) =>
    typeName.endsWith('?')
      ? (TYPES.get(typeName.slice(0, -1)) ?? ANYTHING).optional()
      : (TYPES.get(typeName) ?? ANYTHING);
  return z.object(Object.fromEntries(Object.entries(typeNames).map(([name, typeName]) => [name, typeOf(typeName)])));
}
