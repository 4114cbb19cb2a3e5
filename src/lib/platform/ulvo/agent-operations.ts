// Which operations an agent may be given.
import { isAgentSafeOperation, type OperationDefinition } from '../operations/operation.ts';

export interface AvailableOperation extends Pick<OperationDefinition, 'name' | 'effect' | 'agentSafe'> {
  readonly description?: string;
}

/** The first entry of a name counts: built-in operations are listed first, and they are what runs under that name. */
const findOperation = (available: readonly AvailableOperation[], name: string) =>
  available.find(operation => operation.name === name);

export function resolveAgentAllowedOperationNames(
  requested: readonly string[],
  available: readonly AvailableOperation[],
): { ok: true; names: string[] } | { ok: false; error: string } {
  const names = [...new Set(requested)];
  const operations = names.flatMap(name => findOperation(available, name) ?? []);
  const missing = names.filter(name => !findOperation(operations, name));
  if (missing.length > 0)
    return { ok: false, error: `agent allowedOperations references unknown operation(s): ${missing.join(', ')}` };
  if (operations.every(isAgentSafeOperation)) return { ok: true, names };
  return {
    ok: false,
    error:
      'agent allowedOperations may only include read-only operations. Run side-effecting operations from deterministic operation.call action chains after the agent returns structured output.',
  };
}

/** Descriptions by operation name, or undefined if none of the operations has one. */
export function buildOperationDocs(
  names: readonly string[],
  available: readonly AvailableOperation[],
): Record<string, string> | undefined {
  const entries = names.map(name => [name, findOperation(available, name)?.description]).filter(([, text]) => text);
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}
