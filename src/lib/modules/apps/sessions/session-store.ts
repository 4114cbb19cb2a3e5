// A session is one user's run of an app, with its own state and name. Some kinds exist only to own a transcript.
import { randomUUID } from 'node:crypto';
import { and, count, desc, eq, getTableColumns, lt, or, type SQL } from 'drizzle-orm';
import { KeyedQueue } from '#base/keyed-queue.ts';
import { db } from '#infra/db/db.ts';
import { sessions } from '#infra/db/schema.ts';
import type { SessionOwner, Viewer } from '#modules/auth/viewer.ts';
import { ON_CREATE_RAN } from '#platform/runtime/state/initial-state.ts';
import { ownSession } from './own-session.ts';
import type { SessionState } from './session-state.ts';

// The state can be large, so it is read and written separately: see session-state.ts.
const { state: _, ...recordColumns } = getTableColumns(sessions);

/**
 * Matches `recordColumns`: whoever needs the state has to read it through `getSessionState`.
 */
export type SessionRecord = Omit<typeof sessions.$inferSelect, 'state'>;
export type SessionKind = SessionRecord['kind'];

/** Pagination cursor: the last session of the previous page. */
export type SessionCursor = Pick<SessionRecord, 'createdAt' | 'id'>;

/**
 * A property left out takes its default in `createSession`, where an explicit null is kept.
 */
export interface NewSession {
  readonly id?: string;
  readonly userId?: string | null;
  readonly guestId?: string | null;
  readonly kind?: SessionKind;
  readonly name?: string | null;
  readonly nameLocked?: boolean;
  readonly initialState?: Readonly<SessionState> | undefined;
}

const selectSession = () => db.select(recordColumns).from(sessions);

/**
 * Decides by the presence of the key, not by its value, so a guest owner must not carry a `userId`
 * key at all.
 */
const ownedBy = (owner: SessionOwner): SQL =>
  'userId' in owner ? eq(sessions.userId, owner.userId) : eq(sessions.guestId, owner.guestId);

/** Only runtime sessions belong to a user; the others belong to the app. */
const sessionsOf = (tenantId: string, appId: string, kind: SessionKind, owner?: SessionOwner) =>
  and(
    eq(sessions.ownerId, tenantId),
    eq(sessions.appId, appId),
    eq(sessions.kind, kind),
    kind === 'runtime' && owner ? ownedBy(owner) : undefined,
  );

/** The newest first. */
export async function listSessions(
  tenantId: string,
  appId: string,
  kind: SessionKind = 'runtime',
  owner?: SessionOwner,
  { before, limit }: { before?: SessionCursor; limit?: number } = {},
): Promise<SessionRecord[]> {
  // The comparison has to mirror the sort order below, including the id as tie-breaker. With b, d,
  // a and c created at the same time, a first page of two is d, c; the cursor c then continues
  // with b, a. Comparing the time alone would lose those two. Without a cursor this is undefined,
  // and `and` ignores it.
  const older =
    before &&
    or(
      lt(sessions.createdAt, before.createdAt),
      and(eq(sessions.createdAt, before.createdAt), lt(sessions.id, before.id)),
    );
  // SQLite reads a negative limit as no limit.
  return selectSession()
    .where(and(sessionsOf(tenantId, appId, kind, owner), older))
    .orderBy(desc(sessions.createdAt), desc(sessions.id))
    .limit(limit ?? -1);
}

export async function countSessions(
  tenantId: string,
  appId: string,
  kind: SessionKind = 'runtime',
  owner?: SessionOwner,
): Promise<number> {
  const counted = db
    .select({ count: count() })
    .from(sessions)
    .where(sessionsOf(tenantId, appId, kind, owner));
  return (await counted.get())?.count ?? 0;
}

/**
 * A session of another tenant or app gives null, just like an id that doesn't exist.
 */
export async function getSession(tenantId: string, appId: string, sessionId: string): Promise<SessionRecord | null> {
  const session = await findSession(sessionId);
  return session?.ownerId === tenantId && session.appId === appId ? session : null;
}

/**
 * Looks in all tenants, so each caller has to check the found row before passing it on.
 */
async function findSession(sessionId: string): Promise<SessionRecord | undefined> {
  return selectSession().where(eq(sessions.id, sessionId)).get();
}

/** The session, if the viewer may see it. */
export async function loadSessionForViewer(viewer: Viewer, sessionId: string): Promise<SessionRecord | null> {
  const session = await findSession(sessionId);
  return session && canView(viewer, session) ? session : null;
}

/**
 * Runtime and device sessions are visible to the user who runs them, the other kinds to the app's
 * owner. An app's owner therefore doesn't see the runtime sessions of other users, unless they are
 * an admin. A guest sees only runtime sessions with their own guest id.
 */
function canView(viewer: Viewer, { kind, userId, guestId, ownerId }: SessionRecord): boolean {
  if (viewer.kind === 'guest') return kind === 'runtime' && guestId === viewer.guestId;
  const { id, role } = viewer.user;
  if (role === 'admin') return true;
  return id === (kind === 'runtime' || kind === 'device' ? userId : ownerId);
}

export async function createSession(
  tenantId: string,
  appId: string,
  {
    id = randomUUID(),
    userId = null,
    guestId = null,
    kind = 'runtime',
    name = null,
    nameLocked = false,
    initialState = {},
  }: NewSession = {},
): Promise<SessionRecord> {
  // Built without the state, so that the returned object has the shape of a `SessionRecord`.
  const session = {
    id,
    ownerId: tenantId,
    appId,
    userId,
    guestId,
    kind,
    name,
    nameLocked,
    createdAt: new Date(),
  };
  // The marker comes after the spread, so a value of the same key in `initialState` can't replace
  // it. Other kinds store their initial state unchanged.
  const state = kind === 'runtime' ? { ...initialState, [ON_CREATE_RAN]: false } : initialState;
  await db.insert(sessions).values({ ...session, state });
  return session;
}

export async function getLatestRuntimeSession(
  tenantId: string,
  appId: string,
  owner: SessionOwner,
): Promise<SessionRecord | null> {
  return latest(tenantId, appId, 'runtime', owner);
}

/**
 * Relies on the newest-first order of `listSessions`. Without a match the list is empty and the
 * result is null.
 */
async function latest(tenantId: string, appId: string, kind: SessionKind, owner?: SessionOwner) {
  return (await listSessions(tenantId, appId, kind, owner, { limit: 1 }))[0] ?? null;
}

/**
 * Shared by the runtime, builder and preview openers; the kind in the key keeps them from waiting
 * for each other.
 */
const openQueue = new KeyedQueue();

/** Serialized, so that concurrent calls get the same session instead of creating two. */
function latestOrNew(
  tenantId: string,
  appId: string,
  kind: SessionKind,
  owner: SessionOwner | undefined,
  fresh: () => NewSession,
): Promise<SessionRecord> {
  // The lookup and the insert have to be in one queued task; otherwise two calls could both find
  // nothing and both insert. The key names no user, so users opening the same app wait for each
  // other, but `latest` still filters runtime sessions by owner. `kind` is spread last, so that
  // `fresh` can't change it.
  return openQueue.run(
    `${kind}:${appId}`,
    async () =>
      (await latest(tenantId, appId, kind, owner)) ?? createSession(tenantId, appId, { ...owner, ...fresh(), kind }),
  );
}

/**
 * The initial state and the app's name matter only if a session is created; a resumed one keeps
 * its own. Without an app name the new session has no name.
 */
export const getOrCreateLatestSession = (
  tenantId: string,
  appId: string,
  owner: SessionOwner,
  initialState?: Readonly<SessionState>,
  appName?: string,
): Promise<SessionRecord> =>
  latestOrNew(tenantId, appId, 'runtime', owner, () => ({
    initialState,
    name: appName ? runtimeTemplateName(appName, new Date()) : null,
  }));

/**
 * Has no owner, so the app has one current builder session, whoever opens it.
 */
export const getOrCreateBuilderSession = (tenantId: string, appId: string): Promise<SessionRecord> =>
  latestOrNew(tenantId, appId, 'builder', undefined, () => ({ name: 'Builder' }));

export const getOrCreatePreviewSession = (
  tenantId: string,
  appId: string,
  initialState?: Readonly<SessionState>,
): Promise<SessionRecord> =>
  latestOrNew(tenantId, appId, 'preview', undefined, () => ({ name: 'Builder preview', initialState }));

/** A session's placeholder name, until the user or automatic naming replaces it. */
export const runtimeTemplateName = (appName: string, when: Date): string =>
  `${appName.trim() || 'Session'} · ${localDay(when)}`;

/** Such as "2025-03-07". */
function localDay(when: Date): string {
  // Node keeps the time zone of its start. This makes it ask the system again.
  if (process.env.TZ === undefined) delete process.env.TZ;
  // Months count from 0, hence the added 1: 7 March 2025 gives 2025, 3 and 7, then `2025-03-07`.
  const numbers = [when.getFullYear(), when.getMonth() + 1, when.getDate()];
  return numbers.map(number => `${number}`.padStart(2, '0')).join('-');
}

/**
 * Accepts lowercase hex only, in groups of 8, 4, 4, 4 and 12 digits. It is applied only when a row
 * would be created, so existing sessions are found under other ids too.
 */
const DEVICE_SESSION_ID_RE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** Finds or creates the service's row for a session that lives on a desktop host, under the same id. */
export async function ensureDeviceSession(
  viewer: Viewer,
  tenantId: string,
  appId: string,
  sessionId: string,
): Promise<SessionRecord | null> {
  if (viewer.kind !== 'user') return null;
  // Null means either that the id is free or that its session isn't visible to this viewer. The
  // insert and the second load below tell the two apart.
  const existing = await loadSessionForViewer(viewer, sessionId);
  if (existing) return existing.appId === appId ? existing : null;
  if (!DEVICE_SESSION_ID_RE.test(sessionId)) return null;
  const anchor = { id: sessionId, ownerId: tenantId, appId, userId: viewer.user.id, kind: 'device' } as const;
  // The conflict is ignored because a concurrent call may have inserted the same id. If the id
  // belongs to somebody else, their row stays untouched and the load below finds nothing visible.
  await db
    .insert(sessions)
    .values({ ...anchor, createdAt: new Date() })
    .onConflictDoNothing();
  const created = await loadSessionForViewer(viewer, sessionId);
  return created?.appId === appId && created.kind === 'device' ? created : null;
}

/** Cascades to the session's share links, transcripts and logs. */
export async function deleteSessionByUser(tenantId: string, sessionId: string): Promise<void> {
  // Matches tenant and id together, so a call with the wrong tenant deletes nothing.
  await db.delete(sessions).where(ownSession(tenantId, sessionId));
}
