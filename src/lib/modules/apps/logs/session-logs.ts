// Session logs for app owners: one short row for each of a session's latest calls.
import { randomUUID } from 'node:crypto';
import { desc, eq, getTableColumns, inArray, sql } from 'drizzle-orm';
import { errorMessage } from '#base/error-message.ts';
import { SerializedJson } from '#base/serialized-json.ts';
import { db, preparedOnce, writeUnflushed } from '#infra/db/db.ts';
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

/** Runs `work` and logs its duration and outcome, with long values cut. `toLog` picks what is logged of the result. */
export async function timeAndLog<T>(
  entry: Omit<SessionLogEntry, 'status' | 'durationMs'>,
  work: () => Promise<T>,
  toLog: (result: T) => unknown = result => result,
): Promise<T> {
  const start = performance.now();
  const log = (status: SessionLogRow['status'], outcome: () => Record<string, unknown>) => {
    const durationMs = Math.round(performance.now() - start);
    return tryLog(() => {
      const fields = Object.entries({ ...entry.payload, ...outcome() });
      const payload = Object.fromEntries(fields.map(([name, value]) => [name, previewValue(value)]));
      return { ...entry, status, durationMs, payload };
    });
  };
  let result: T;
  try {
    result = await work();
  } catch (failure) {
    await log('error', () => describeFailure(failure));
    throw failure;
  }
  await log('ok', () => ({ resultPreview: toLog(result) }));
  return result;
}

/** A logging failure must not make a completed call look failed, or users would repeat it. */
async function tryLog(entry: () => SessionLogEntry): Promise<void> {
  try {
    await writeSessionLog(entry());
  } catch (error) {
    // Without the stack: on a full disk, this is printed for each letter that is typed.
    console.error('[session-logs] row not written:', errorMessage(error));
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

/** Every operation in a session ends with this statement. */
const insertion = preparedOnce(handle => {
  const fields = Object.keys(getTableColumns(sessionLogs));
  const row: unknown = Object.fromEntries(fields.map(field => [field, sql.placeholder(field)]));
  return handle
    .insert(sessionLogs)
    .values(row as typeof sessionLogs.$inferInsert)
    .prepare();
});

export async function writeSessionLog(entry: SessionLogEntry): Promise<void> {
  const { tenantId: ownerId, status = 'ok', durationMs = null, ...rest } = entry;
  const row = { id: randomUUID(), ownerId, status, durationMs, ...rest, createdAt: new Date() };
  // No fsync: every call waits for this write, including read-only calls.
  await writeUnflushed({ run: () => insertion().run(row) });
  // Pruning takes as long as the insert, so it is left to every 20th call or so.
  if (Math.random() < 0.05) await pruneSession(entry.sessionId);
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

const MAX_SESSION_ROWS = 200;

async function pruneSession(sessionId: string): Promise<void> {
  const surplus = db
    .select({ id: sessionLogs.id })
    .from(sessionLogs)
    .where(eq(sessionLogs.sessionId, sessionId))
    .orderBy(desc(sessionLogs.createdAt))
    // SQLite accepts an offset only after a limit.
    .limit(1000)
    .offset(MAX_SESSION_ROWS);
  await writeUnflushed(db.delete(sessionLogs).where(inArray(sessionLogs.id, surplus)));
}

const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** Excludes errors caused by the caller, and scheduled runs, which report their own failures. */
const shouldNotifyOwner = ({ kind, sessionId, payload }: SessionLogEntry) =>
  (kind === 'operation.call' || kind === 'agent.invocation') &&
  !sessionId.startsWith('sched-') &&
  payload.errorClass !== 'expected';

const MAX_PREVIEW_CHARS = 500;
/** Each item of a list takes two characters or more. */
const MAX_PREVIEW_ITEMS = MAX_PREVIEW_CHARS / 2;

/** Keeps log rows small, whatever a call carries. */
export function previewValue(value: unknown): unknown {
  if (Array.isArray(value)) return { kind: 'array', length: value.length, head: value.slice(0, 3).map(cut) };
  if (value instanceof SerializedJson) return value.preview;
  return cut(value);
}

function cut(value: unknown): unknown {
  if (typeof value === 'string') return value.slice(0, MAX_PREVIEW_CHARS);
  if (typeof value !== 'object' || value === null) return value;
  const text = JSON.stringify(value, (_name, part) => (Array.isArray(part) ? part.slice(0, MAX_PREVIEW_ITEMS) : part));
  if (text.length <= MAX_PREVIEW_CHARS) return value;
  return { kind: 'object', truncated: true, preview: text.slice(0, MAX_PREVIEW_CHARS) };
}

/** The session's log rows, newest first. Empty for another owner's session. */
export async function listSessionLogs(
  tenantId: string,
  sessionId: string,
  limit = MAX_SESSION_ROWS,
): Promise<SessionLogRow[]> {
  const rows = await db
    .select()
    .from(sessionLogs)
    .where(eq(sessionLogs.sessionId, sessionId))
    .orderBy(desc(sessionLogs.createdAt))
    .limit(limit);
  return rows.filter(row => row.ownerId === tenantId);
}
