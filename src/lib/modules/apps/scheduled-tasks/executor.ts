// Runs a schedule's actions without a window, as the system and on the owner's account.
import { randomUUID } from 'node:crypto';
import { ownField } from '#base/records.ts';
import { creditPreflightResponse } from '#infra/llm-proxy/credit-gate.ts';
import { selectProviderForSession } from '#infra/llm-proxy/providers/selection.ts';
import { getUserPlanCode } from '#modules/billing/user-plan.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { executeAppBehavior } from '#platform/headless/execute-app-behavior.ts';
import type { ControlPlane } from '#platform/operations/control-plane.ts';
import { invokeOperation } from '#platform/operations/invoke.ts';
import type { OperationContext } from '#platform/operations/operation.ts';
import { PLATFORM_OPERATIONS } from '#platform/operations/registry.ts';
import type { HeadlessBackend } from '#platform/runtime/actions/action-deps.ts';
import type { AvailableOperation } from '#platform/ulvo/agent-operations.ts';
import { buildUlvoInnerAgentBackend, ensureUlvoInnerAgentSession } from '#platform/ulvo/inner-agent.ts';
import { loadAppById } from '../load.ts';
import { failedRun, type RunOutcome, type ScheduledTask } from './runs.ts';

export interface Execution {
  readonly task: ScheduledTask;
  readonly controlPlane: Pick<ControlPlane, 'execOp' | 'startAgentInvoke' | 'subscribeAgentInvoke'>;
}

/**
 * An execution with its lookups done once, so that the credit check, the agent and the actions all
 * work from the same document and plan.
 */
interface Run extends Execution {
  readonly spec: AppSpec;
  readonly actions: ActionList;
  readonly planCode: string;
}

/**
 * What a run has only if its list contains an agent action. Without it, the operation context
 * carries no session id.
 */
interface Agents {
  readonly sessionId: string;
  readonly invokeAgent: HeadlessBackend['invokeAgent'];
}

/** Throws if the app's document is invalid. */
export async function executeScheduledTask({ task, controlPlane }: Execution): Promise<RunOutcome> {
  // The document is read when the run starts, so the task follows the schedule as it is now
  // declared. A deleted app gives a failed outcome, while an invalid document throws and is left
  // to the caller to record.
  const spec = (await loadAppById(task.ownerId, task.appId))?.spec;
  if (!spec) return failedRun('App no longer exists.');
  // Covers both a document without schedules and one that lacks this id. An empty action list is
  // truthy and still goes on to run.
  const actions = spec.schedules?.find(({ id }) => id === task.scheduleId)?.actions;
  if (!actions) return failedRun('Schedule declaration is no longer in the app spec.');
  const run = { task, controlPlane, spec, actions, planCode: await getUserPlanCode(task.ownerId) };
  return actionsHaveAgent(actions) ? runWithAgents(run) : runActions(run);
}

const actionsHaveAgent = (actions: ActionList): boolean => actions.some(({ type }) => type === 'agent.invoke');

/** Checks for a provider and credits first, so that a run that can't reach its agent doesn't run halfway. */
async function runWithAgents(run: Run): Promise<RunOutcome> {
  const { task, controlPlane, spec, actions, planCode } = run;
  const { ownerId, appId } = task;
  // The same for every run of the task, so that a conversational agent remembers earlier runs.
  const sessionId = `sched-${task.id}`;
  // One web-enabled agent is enough to ask for web search, since a single provider serves the
  // whole run. It is a preference: a provider without it can still be selected.
  const webSearch = actions.some(action => action.type === 'agent.invoke' && ownField(spec.agents, action.agent)?.web);
  const provider = await selectProviderForSession({ kind: 'inner', sessionId, prefer: { webSearch } });
  // This check has to precede the credit check, which needs the provider's model.
  if (!provider) return failedRun('No inner-agent model provider is configured.');

  // Shared by the credit check and the agent's meter, so that what is checked and what is metered
  // name the same model and plan.
  const turn = { reason: 'inner', model: provider.model, planCode, sponsored: false } as const;
  const refusal = await creditPreflightResponse({ kind: 'user', id: ownerId }, { ...turn, surface: 'runner', appId });
  // Has a status of its own, so that a lack of credits can be told from a failed run.
  if (refusal) return { status: 'skipped_no_credit', error: 'Owner is out of credits.' };

  const session = { tenantId: ownerId, scratchAppId: appId, sessionId };
  await ensureUlvoInnerAgentSession(session);
  // The turn id is created once here, so all agent calls of this run share it, while the session
  // id stays the same across runs.
  const backend = buildUlvoInnerAgentBackend({
    ...session,
    spec,
    controlPlane,
    meter: { ...turn, ownerKind: 'user', ownerId, conversationTurnId: randomUUID() },
    loadAvailableOperations: async () => availableOperations(spec),
  });
  return runActions(run, {
    sessionId,
    async invokeAgent(request) {
      const result = await backend(request);
      // A failed result would end the chain with only a toast, which nobody sees here. A throw is recorded.
      if (!result.ok) throw new Error(result.error);
      return result;
    },
  });
}

/**
 * App operations are added after the platform's and don't replace one of the same name. One that
 * declares no effect counts as a write, so that it can't pass as read-only: an enabled `sync`
 * without an effect is listed with the effect `write`.
 */
const availableOperations = ({ operations = {} }: AppSpec): AvailableOperation[] => [
  ...PLATFORM_OPERATIONS,
  ...Object.entries(operations)
    .filter(([, { enabled }]) => enabled)
    .map(([name, { effect = 'write', description }]) => ({ name, effect, description })),
];

async function runActions({ task, controlPlane, spec, actions, planCode }: Run, agents?: Agents): Promise<RunOutcome> {
  // `scheduled` is the flag that makes access resolution return the system's context, which passes
  // every rule. There is no viewer, so the owner is the one metered.
  const ctx: OperationContext = {
    tenantId: task.ownerId,
    appId: task.appId,
    sessionId: agents?.sessionId,
    meter: { owner: { kind: 'user', id: task.ownerId }, sponsored: false, viewer: null, planCode },
    scheduled: true,
    controlPlane,
  };
  const invokeAgent = agents?.invokeAgent;
  const { errors, opTrace } = await executeAppBehavior({ spec, ctx, actions, invokeOperation, invokeAgent });
  // Failed steps stay out of the count, and the detail is kept for failed runs too.
  const detail = `${opTrace.filter(step => step.ok).length} step(s) ran`;
  // The first error decides the outcome, even if an action handled it. Two good steps followed by
  // a failure `x` give the status `error`, the error `x` and the detail `2 step(s) ran`.
  return errors[0] ? { ...failedRun(errors[0].message), detail } : { status: 'ok', detail };
}
