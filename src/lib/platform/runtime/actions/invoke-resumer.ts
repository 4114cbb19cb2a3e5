import { MINUTE_MS } from '#base/durations.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import type { Activity } from '../state/store.ts';
import { applyWriteTarget } from '../state/write-target.ts';
import { sleep } from '../transport/reconnect.ts';
import type { InvokeOutcome } from '../transport/transport.ts';
import { outcomeErrorKey } from '../turns/agent-failure.ts';
import { reattachAgentTurn } from '../turns/agent-turn.ts';
import type { PageActionDeps } from './action-deps.ts';
import { continuationSettled, holdContinuation } from './continuations.ts';
import { dispatch } from './dispatcher.ts';
import {
  bindingOutputToTargets,
  clearPendingInvoke,
  findInvokeOutcome,
  isPendingInvokeExpired,
  type PendingInvokeRecord,
  readPendingInvokes,
} from './pending-invoke.ts';

export const OUTCOME_WAIT_DEADLINE_MS = 5 * MINUTE_MS;
export const outcomePollDelayMs = (attempt: number): number => Math.min(2000 * 2 ** attempt, 30_000);

/** Records that are still unresumed when `signal` aborts are left for the next page. */
export interface ResumerOptions extends PageActionDeps {
  sessionId: string;
  /** Returns the page's current render context. */
  currentContext: () => EvalContext;
  /** The turns that were running when the page was opened. */
  activities: readonly Activity[];
}

type FollowedTurn = ReturnType<typeof reattachAgentTurn>;

/** Resumes the action chains that were awaiting an agent when the session was last closed. */
export async function resumePendingInvokes(options: ResumerOptions): Promise<void> {
  const { store, transport, appId, sessionId, signal, activities } = options;
  const turns = new Map<string, FollowedTurn>();
  for (const activity of activities) {
    if (activity.kind !== 'agent') continue;
    const turn = reattachAgentTurn({ ...activity, appId, sessionId, store, transport });
    turns.set(activity.agentName, turn);
  }
  const records = readPendingInvokes(store.getState().state);
  await Promise.all(
    records.map(async record => {
      if (isPendingInvokeExpired(record, Date.now())) {
        await clearPendingInvoke(options, record.id);
        return;
      }
      const settled = await continuationSettled(record.id);
      if (signal.aborted) return;
      if (settled) {
        await clearPendingInvoke(options, record.id);
        return;
      }
      const turn = turns.get(record.agentName);
      // The service may keep the stream open although the turn has long ended.
      if (turn && (await tryToResume(record, records.length, options)) === 'resumed') return;
      await awaitOutcome(record, records.length, options, await turn);
    }),
  );
}

/** Polls for the turn's outcome until it arrives or the deadline passes. */
async function awaitOutcome(
  record: PendingInvokeRecord,
  pendingCount: number,
  options: ResumerOptions,
  followed: Awaited<FollowedTurn> | undefined,
): Promise<void> {
  const { store, signal, t } = options;
  const isLost = followed?.errorCode === 'agent_stream_lost';
  // A turn may take longer than the deadline, but one that was followed has worked until now.
  const waitingSince = followed?.sawTerminal || isLost ? Date.now() : record.startedAt;
  for (let attempt = 0; !signal.aborted; attempt++) {
    const result = await tryToResume(record, pendingCount, options);
    if (result === 'resumed' || signal.aborted) return;
    if (Date.now() - waitingSince > OUTCOME_WAIT_DEADLINE_MS) {
      // The connection failed, so the turn's outcome is unknown. Keep the record for the next page load.
      if (result === 'no answer' || isLost) return;
      store.getState().pushToast(t('agentError'), 'error');
      await clearPendingInvoke(options, record.id);
      return;
    }
    await sleep(outcomePollDelayMs(attempt), signal);
  }
}

/** Continues the chain if its turn's outcome is there. */
async function tryToResume(
  record: PendingInvokeRecord,
  pendingCount: number,
  options: ResumerOptions,
): Promise<'resumed' | 'no outcome' | 'no answer'> {
  const { transport, sessionId, signal } = options;
  const outcomes = await transport.fetchInvokeOutcomes(sessionId, signal).catch(() => null);
  const outcome = findInvokeOutcome(record, outcomes ?? [], pendingCount);
  // If the page unmounted during the request, the record belongs to the next one.
  if (!outcome || signal.aborted) return outcomes ? 'no outcome' : 'no answer';
  await resumeChain(record, outcome, options);
  return 'resumed';
}

async function resumeChain(
  record: PendingInvokeRecord,
  outcome: InvokeOutcome,
  options: ResumerOptions,
): Promise<void> {
  const { currentContext, activities: _, ...deps } = options;
  const { store, t } = deps;
  holdContinuation(record.id)(true);
  if (outcome.status === 'error') {
    store.getState().pushToast(t(outcomeErrorKey(outcome.errorCode)), 'error');
    await clearPendingInvoke(deps, record.id);
    return;
  }
  const scope = { ...record.local };
  for (const [target, value] of Object.entries(bindingOutputToTargets(record.binding, outcome.output))) {
    applyWriteTarget(store, scope, target, value);
  }
  await clearPendingInvoke(deps, record.id);
  const evalCtx = { ...currentContext(), $: scope, ...(record.thisCtx !== undefined && { this: record.thisCtx }) };
  dispatch(record.tail, { ...deps, evalCtx, origin: 'user' }).catch(error =>
    console.error('[kivo] resumed actions failed:', error),
  );
}
