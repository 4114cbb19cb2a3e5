import { parseParams } from '#platform/operations/operation.ts';
import { PLATFORM_BY_NAME } from '#platform/operations/registry.ts';

/**
 * Validates the parameters of a scripted operation with its real schema, so that a script rejects what the service
 * would.
 */
export function checkParams(operation: string, params: unknown): Record<string, unknown> {
  const definition = PLATFORM_BY_NAME.get(operation);
  return (definition ? parseParams(definition, params) : params) as Record<string, unknown>;
}
