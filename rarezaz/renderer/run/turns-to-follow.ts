import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { type TypedRecord, walkRawSpec } from '#platform/dsl/loading/walk.ts';
import { readPendingInvokes } from '#platform/runtime/actions/pending-invoke.ts';
import type { AgentActivity } from '#platform/runtime/state/store.ts';
import type { OpenedApp } from '#rarezaz/shared/installed-app.ts';

/** Agent turns that may be running: the service goes on while no window shows the session. */
export function turnsToFollow(
  spec: AppSpec,
  { initialMessages, initialState }: Pick<OpenedApp, 'initialMessages' | 'initialState'>,
): AgentActivity[] {
  const pending = readPendingInvokes(initialState);
  const names = new Set([...initialMessages, ...pending].map(({ agentName = '' }) => agentName));
  return Array.from(names, agentName => ({
    id: agentName,
    kind: 'agent',
    agentName,
    startedAt: pending.find(record => record.agentName === agentName)?.startedAt ?? Date.now(),
    allowedOperations: operationsAllowedTo(agentName, spec),
  }));
}

/** The turn's own list is gone with its page. The service, which knows it, checks every call too. */
function operationsAllowedTo(agentName: string, spec: AppSpec): string[] {
  const allowed = new Set(spec.agents?.[agentName]?.allowedOperations);
  const collect = ({ agent, allowedOperations }: TypedRecord) => {
    if (agent === agentName) for (const operation of (allowedOperations ?? []) as string[]) allowed.add(operation);
  };
  walkRawSpec(spec, { component: collect, action: collect });
  return [...allowed];
}
