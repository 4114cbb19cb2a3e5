import { sql } from 'drizzle-orm';
import { KeyedQueue } from '#base/keyed-queue.ts';
import { recordOf } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { sessions } from '#infra/db/schema.ts';
import { mergeInitialState } from '#platform/runtime/state/initial-state.ts';
import { setPathMutable } from '#platform/runtime/state/paths.ts';
import { ownSession } from './own-session.ts';

export type SessionState = Record<string, unknown>;

// Some writers stored already serialized JSON in this JSON column, with up to three extra levels of encoding.
const MAX_ENCODINGS = 4;

/** By session. A write may have to wait for another process's. */
const queue = new KeyedQueue();

/**
 * A session's state after all earlier writes, with missing keys filled from `initialState`. An unreadable state counts as
 * empty.
 */
export function getSessionState(
  tenantId: string,
  sessionId: string,
  initialState?: Readonly<SessionState>,
): Promise<SessionState> {
  return queue.run(sessionId, () => readSessionState(tenantId, sessionId, initialState));
}

async function readSessionState(
  tenantId: string,
  sessionId: string,
  initialState: Readonly<SessionState> = {},
): Promise<SessionState> {
  const stored = sql<string>`${sessions.state}`;
  const row = await db.select({ stored }).from(sessions).where(ownSession(tenantId, sessionId)).get();
  let value: unknown = row?.stored;
  try {
    for (let encoding = 0; encoding < MAX_ENCODINGS && typeof value === 'string'; encoding++) value = JSON.parse(value);
  } catch {
    value = undefined;
  }
  return mergeInitialState(initialState, recordOf(value));
}

/** A session's new state. A long one is its JSON in UTF-8, which nobody needs to parse on the way. */
export type NewSessionState = Readonly<SessionState> | Uint8Array;

/** Replaces the whole state. Writes to one session are applied in call order, also if `write` runs them elsewhere. */
export function updateSessionState<State extends NewSessionState>(
  tenantId: string,
  sessionId: string,
  state: State,
  write: (tenantId: string, sessionId: string, state: State) => Promise<void> = writeSessionState,
): Promise<void> {
  return queue.run(sessionId, () => write(tenantId, sessionId, state));
}

/** Sets values at dotted paths of the state. */
export function mergeSessionState(
  tenantId: string,
  sessionId: string,
  updates: Readonly<Record<string, unknown>>,
): Promise<void> {
  return queue.run(sessionId, async () => {
    const state = await readSessionState(tenantId, sessionId);
    for (const [path, value] of Object.entries(updates)) setPathMutable(state, path, value);
    await writeSessionState(tenantId, sessionId, state);
  });
}

export async function writeSessionState(tenantId: string, sessionId: string, state: NewSessionState): Promise<void> {
  const value = state instanceof Uint8Array ? sql`CAST(${state} AS TEXT)` : state;
  await db.update(sessions).set({ state: value }).where(ownSession(tenantId, sessionId));
}
