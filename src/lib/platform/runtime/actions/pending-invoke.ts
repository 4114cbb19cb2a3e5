import { DAY_MS } from '#base/durations.ts';
import { fieldAt, isPlainRecord } from '#base/records.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { browserRuntimeTransport } from '../transport/browser-transport.ts';
import type { InvokeOutcome, SessionState } from '../transport/transport.ts';
import type { ActionDeps } from './action-deps.ts';

/** The continuation of a chain that awaits an agent. Stored in the session state, so it outlives the window. */
export interface PendingInvokeRecord {
  /** Sent as the turn's `invokeId`, to match its outcome with this record. */
  readonly id: string;
  readonly agentName: string;
  /** Output field to write target. */
  readonly binding?: Readonly<Record<string, string>> | undefined;
  readonly tail: ActionList;
  /** The chain's scope when the turn started. */
  readonly local: Readonly<Record<string, unknown>>;
  readonly thisCtx?: unknown;
  readonly startedAt: number;
}

/** The session-state key that holds the records by id. */
export const PENDING_INVOKES_STATE_KEY = '__pendingInvokes';
export const MAX_CONTINUATION_JSON_BYTES = 200_000;
export const PENDING_INVOKE_TTL_MS = DAY_MS;

/** Round-trips the record through JSON. Returns null if it is too large or not serializable. */
export function buildPendingInvoke(fields: PendingInvokeRecord): PendingInvokeRecord | null {
  const { id, agentName, binding, tail, local, thisCtx, startedAt } = fields;
  const target = typeof thisCtx === 'object' && thisCtx !== null ? thisCtx : undefined;
  try {
    const json = JSON.stringify({ id, agentName, binding, tail, local, thisCtx: target, startedAt });
    return json.length > MAX_CONTINUATION_JSON_BYTES ? null : JSON.parse(json);
  } catch {
    return null;
  }
}

export const setPendingInvoke = (session: RecordOwner, record: PendingInvokeRecord): Promise<void> =>
  writeRecord(session, record.id, record);

/** Call this after the turn's output was written, and before the continuation runs. */
export const clearPendingInvoke = (session: RecordOwner, id: string): Promise<void> =>
  writeRecord(session, id, undefined);

type RecordOwner = Pick<ActionDeps, 'store' | 'transport' | 'sessionId'>;

/** Saves the session immediately: if the host died before the next regular save, the chain would be lost or run twice. */
async function writeRecord(session: RecordOwner, id: string, record: PendingInvokeRecord | undefined): Promise<void> {
  const { store, transport = browserRuntimeTransport, sessionId } = session;
  store.getState().setState(`${PENDING_INVOKES_STATE_KEY}.${id}`, record);
  if (!sessionId) return;
  await transport.saveSessionState(sessionId, store.getState().state).catch(() => {
    // The regular save follows. It retries, and tells the user.
  });
}

export function readPendingInvokes(state: SessionState): PendingInvokeRecord[] {
  const records = fieldAt(state, PENDING_INVOKES_STATE_KEY);
  return isPlainRecord(records) ? Object.values(records).filter(isPendingInvoke) : [];
}

function isPendingInvoke(value: unknown): value is PendingInvokeRecord {
  if (!isPlainRecord(value)) return false;
  const { id, agentName, tail, local, startedAt } = value;
  return (
    typeof id === 'string' &&
    typeof agentName === 'string' &&
    Array.isArray(tail) &&
    isPlainRecord(local) &&
    typeof startedAt === 'number'
  );
}

export function isPendingInvokeExpired({ startedAt }: PendingInvokeRecord, now: number): boolean {
  return now - startedAt > PENDING_INVOKE_TTL_MS;
}

/**
 * Finds the outcome with the record's id. Some services don't store the id; if only one record is pending, it then gets
 * the latest plausible outcome without one.
 */
export function findInvokeOutcome(
  record: PendingInvokeRecord,
  outcomes: readonly InvokeOutcome[],
  pendingCount: number,
): InvokeOutcome | null {
  const named = outcomes.find(outcome => outcome.invokeId === record.id);
  if (named || pendingCount !== 1) return named ?? null;
  const candidates = outcomes.filter(
    ({ invokeId, agentName, at, status, output }) =>
      invokeId == null &&
      at >= record.startedAt &&
      (agentName == null || agentName === record.agentName) &&
      (status === 'error' || output !== undefined),
  );
  return candidates.reduce<InvokeOutcome | null>((last, each) => (last && last.at >= each.at ? last : each), null);
}

/** Write target to value, for every bound field that the output has. */
export function bindingOutputToTargets(
  binding: Readonly<Record<string, string>> | undefined,
  output: unknown,
): Record<string, unknown> {
  if (!isPlainRecord(output)) return {};
  const bound = Object.entries(binding ?? {}).filter(([field]) => Object.hasOwn(output, field));
  return Object.fromEntries(bound.map(([field, target]) => [target, output[field]]));
}
