// What a session did, for the people who look after the app: one row for each call, with its result in short or its
// failure.
import { randomUUID } from 'node:crypto';
import { desc, eq } from 'drizzle-orm';
import { db, writeLightly } from '#infra/db/db.ts';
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

/** Runs `work` and leaves its row. `preview` gives what the row keeps of the result. */
export async function timeAndLog<T>(
  entry: Omit<SessionLogEntry, 'status' | 'durationMs'>,
  work: () => Promise<T>,
  preview: (result: T) => unknown = previewValue,
): Promise<T> {
  const start = performance.now();
  const log = (status: SessionLogRow['status'], outcome: () => Record<string, unknown>) => {
    const durationMs = Math.round(performance.now() - start);
    return attemptLog(() => ({ ...entry, status, durationMs, payload: { ...entry.payload, ...outcome() } }));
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

/** A call that is done must not look failed for want of its row, or people would repeat it. */
async function attemptLog(entry: () => SessionLogEntry): Promise<void> {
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
  // Every call waits for its row, also one that only reads.
  await writeLightly(db.insert(sessionLogs).values(row));
  if (status === 'error' && concernsOwner(entry)) {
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

/** Not the failures of a caller's own making, nor those of scheduled runs, which report by themselves. */
const concernsOwner = ({ kind, sessionId, payload }: SessionLogEntry) =>
  (kind === 'operation.call' || kind === 'agent.invocation') &&
  !sessionId.startsWith('sched-') &&
  payload.errorClass !== 'expected';

const MAX_PREVIEW_CHARS = 500;

/** Keeps rows small: the head of a list, the beginning of a large object, anything else as it is. */
export function previewValue(value: unknown): unknown {
  if (Array.isArray(value)) return { kind: 'array', length: value.length, head: value.slice(0, 3) };
  if (typeof value !== 'object' || value === null) return value;
  const text = JSON.stringify(value);
  if (text.length <= MAX_PREVIEW_CHARS) return value;
  return { kind: 'object', truncated: true, preview: text.slice(0, MAX_PREVIEW_CHARS) };
}

/** The session's rows, newest first. The rows of another owner's session are nobody's to see. */
export async function listSessionLogs(tenantId: string, sessionId: string, limit = 200): Promise<SessionLogRow[]> {
  const rows = await db
    .select()
    .from(sessionLogs)
    .where(eq(sessionLogs.sessionId, sessionId))
    .orderBy(desc(sessionLogs.createdAt))
    .limit(limit);
  return rows.filter(row => row.ownerId === tenantId);
}
