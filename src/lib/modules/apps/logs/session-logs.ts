// Session logs for app owners: one row per call, with a result preview or the error.
import { randomUUID } from 'node:crypto';
import { desc, eq } from 'drizzle-orm';
import { db, writeUnflushed } from '#infra/db/db.ts';
import { sessionLogs } from '#infra/db/schema.ts';
import { classifyError } from '#infra/errors.ts';
import { notifyAppError } from '#modules/notifications/app-errors.ts';

type SessionLogRow = typeof sessionLogs.$inferSelect;

export interface SessionLogEntry {
  /** The app's owner. */
  readonly tenantId: string;
  readonly sessionId: string;
  readonly appId: string;
  readonly kind: SessionLogRow['kind'];
  readonly status?: SessionLogRow['status'];
  readonly durationMs?: number;
  readonly payload: Readonly<Record<string, unknown>>;
}

/** Runs `work` and logs its duration and outcome. `preview` shortens the result for the log. */
export async function timeAndLog<T>(
  entry: Omit<SessionLogEntry, 'status' | 'durationMs'>,
  work: () => Promise<T>,
  preview: (result: T) => unknown = previewValue,
): Promise<T> {
  const start = performance.now();
  const log = (status: SessionLogRow['status'], outcome: () => Record<string, unknown>) => {
    const durationMs = Math.round(performance.now() - start);
    return tryLog(() => ({ ...entry, status, durationMs, payload: { ...entry.payload, ...outcome() } }));
  };
  let result: T;
  try {
    result = await work();
  } catch (failure) {
    await log('error', () => describeFailure(failure));
    throw failure;
  }
  await log('ok', () => ({ resultPreview: preview(result) }));
  return result;
}

/** A logging failure must not make a completed call look failed, or users would repeat it. */
async function tryLog(entry: () => SessionLogEntry): Promise<void> {
  try {
    await writeSessionLog(entry());
  } catch (error) {
    console.error('[session-logs] row not written', error);
  }
}

function describeFailure(failure: unknown) {
  const { message, code } = Error.isError(failure) ? (failure as Error & { code?: unknown }) : {};
  return {
    error: message ?? String(failure),
    errorClass: classifyError(failure),
    ...(typeof code === 'string' && { code }),
  };
}

export async function writeSessionLog(entry: SessionLogEntry): Promise<void> {
  const { tenantId: ownerId, status = 'ok', durationMs = null, ...rest } = entry;
  const row = { id: randomUUID(), ownerId, status, durationMs, ...rest, createdAt: new Date() };
  // No fsync: every call waits for this write, including read-only calls.
  await writeUnflushed(db.insert(sessionLogs).values(row));
  if (status === 'error' && shouldNotifyOwner(entry)) {
    const { operation, agentName, error } = entry.payload;
    await notifyAppError({
      ownerId,
      appId: entry.appId,
      operation: asText(operation) ?? (typeof agentName === 'string' ? `agent:${agentName}` : '(unknown)'),
      error: asText(error),
    });
  }
}

const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** Excludes errors caused by the caller, and scheduled runs, which report their own failures. */
const shouldNotifyOwner = ({ kind, sessionId, payload }: SessionLogEntry) =>
  (kind === 'operation.call' || kind === 'agent.invocation') &&
  !sessionId.startsWith('sched-') &&
  payload.errorClass !== 'expected';

const MAX_PREVIEW_CHARS = 500;

/** Keeps log rows small by truncating arrays and large objects. */
export function previewValue(value: unknown): unknown {
  if (Array.isArray(value)) return { kind: 'array', length: value.length, head: value.slice(0, 3) };
  if (typeof value !== 'object' || value === null) return value;
  const text = JSON.stringify(value);
  if (text.length <= MAX_PREVIEW_CHARS) return value;
  return { kind: 'object', truncated: true, preview: text.slice(0, MAX_PREVIEW_CHARS) };
}

/** The session's log rows, newest first. Empty for another owner's session. */
export async function listSessionLogs(tenantId: string, sessionId: string, limit = 200): Promise<SessionLogRow[]> {
  const rows = await db
    .select()
    .from(sessionLogs)
    .where(eq(sessionLogs.sessionId, sessionId))
    .orderBy(desc(sessionLogs.createdAt))
    .limit(limit);
  return rows.filter(row => row.ownerId === tenantId);
}
