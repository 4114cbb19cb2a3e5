import { newActivityId } from '#base/ids.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { toText } from '#platform/dsl/expression/values.ts';
import type { AgentInvoke } from '#platform/dsl/primitives/actions.ts';
import { applyWriteTarget, STATE_PREFIX } from '../state/write-target.ts';
import type { AgentInvokeRequest } from '../transport/transport.ts';
import { agentFailureToast } from '../turns/agent-failure.ts';
import { type AgentInvocationResult, runAgentInvocation } from '../turns/agent-turn.ts';
import { notifyTurnResult, primeTurnNotification } from '../turns/turn-notification.ts';
import type { StepDeps } from './action-deps.ts';
import { holdContinuation } from './continuations.ts';
import {
  buildPendingInvoke,
  clearPendingInvoke,
  type PendingInvokeRecord,
  setPendingInvoke,
} from './pending-invoke.ts';

/** The "agent.invoke" step: runs one agent turn and writes its output to the action's bound targets. */
export async function runAgentInvoke(action: AgentInvoke, deps: StepDeps): Promise<boolean> {
  const { store, appId, sessionId, t } = deps;
  const { pushToast, tryBeginAction, endAction } = store.getState();
  if (!sessionId) {
    pushToast('No active session — cannot invoke agent', 'error');
    return false;
  }
  const exclusive = action.concurrency !== 'parallel';
  if (exclusive && !tryBeginAction(action)) {
    pushToast(t?.('agentStillRunning') ?? 'Agent is still running', 'info');
    return false;
  }
  try {
    const request: AgentInvokeRequest = {
      appId,
      sessionId,
      agentName: action.agent,
      prompt: toText(interpolate(action.prompt, deps.evalCtx) ?? action.prompt),
      allowedOperations: action.allowedOperations,
      binding: action.binding,
      outputSchema: action.outputSchema,
      locale: replyLocale(action, deps),
    };
    const result = await (deps.backend ? runHeadlessTurn(action, request, deps) : runWindowTurn(action, request, deps));
    if (result && !result.ok) pushToast(...agentFailureToast(result, t));
    return result?.ok ?? false;
  } finally {
    if (exclusive) endAction(action);
  }
}

function applyBinding({ binding = {} }: AgentInvoke, result: AgentInvocationResult, { store, local }: StepDeps): void {
  const { ok, bindingUpdates = {} } = result;
  for (const target of ok ? Object.values(binding) : []) {
    if (Object.hasOwn(bindingUpdates, target)) applyWriteTarget(store, local, target, bindingUpdates[target]);
  }
}

function replyLocale({ locale }: AgentInvoke, { evalCtx }: StepDeps): string | undefined {
  const wanted = interpolate(locale, evalCtx);
  return [wanted, evalCtx.runtime?.locale].find(value => typeof value === 'string' && value !== '') as
    | string
    | undefined;
}

async function runHeadlessTurn(
  action: AgentInvoke,
  request: AgentInvokeRequest,
  deps: StepDeps,
): Promise<AgentInvocationResult> {
  const result = await deps.backend?.invokeAgent?.(request);
  if (!result) return { ok: false, finalText: '', error: 'headless-agent-unsupported' };
  applyBinding(action, result, deps);
  return result;
}

/** Runs a turn that may outlive the page. Returns undefined if another page has taken over the continuation. */
async function runWindowTurn(
  action: AgentInvoke,
  request: AgentInvokeRequest,
  deps: StepDeps,
): Promise<AgentInvocationResult | undefined> {
  const { store, transport, signal } = deps;
  const record = buildContinuation(action, deps);
  const release = record && holdContinuation(record.id);
  let settled = false;
  try {
    primeTurnNotification();
    if (record) await setPendingInvoke(deps, record);
    const result = await runAgentInvocation({ ...request, invokeId: record?.id, store, transport });
    const streamLost = result.errorCode === 'agent_stream_lost';
    if (!streamLost && result.error !== 'agent_busy') notifyTurnResult(result.ok, deps.appId, deps.t);
    if (record && signal?.aborted) return undefined;
    // After a lost stream the agent keeps working, so keep the record for the next page load.
    settled = !streamLost;
    if (settled) {
      applyBinding(action, result, deps);
      if (record) await clearPendingInvoke(deps, record.id);
    }
    return result;
  } finally {
    release?.(settled);
  }
}

/** Holds the steps after the turn. Null if there is nothing to continue, or once the page has unmounted. */
function buildContinuation(action: AgentInvoke, deps: StepDeps): PendingInvokeRecord | null {
  const { chainTail, local, evalCtx, signal } = deps;
  const bindsState = Object.values(action.binding ?? {}).some(target => target.startsWith(STATE_PREFIX));
  if (signal?.aborted || (chainTail.length === 0 && !bindsState)) return null;
  return buildPendingInvoke({
    id: newActivityId(),
    agentName: action.agent,
    binding: action.binding,
    tail: chainTail,
    local,
    thisCtx: evalCtx.this,
    startedAt: Date.now(),
  });
}
