/*
 * Exercises the session store, the state queue and the naming rules together on one database,
 * since all three work on the same `sessions` rows. The hooks create three users and two apps of
 * `owner` before each test and close the data afterwards. Rows come from `insert` where a test
 * needs fixed ids and times, and from the store's own functions where creating them is under test.
 * Several tests start calls without awaiting them one by one, because the order of concurrent work
 * is what they check.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { sessions } from '#infra/db/schema.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { deviceViewer } from '#test/support/data/viewers.ts';
import {
  autoNameSessionIfBlank,
  nameSessionIfUnlocked,
  renameSessionByUser,
  sessionAcceptsAutoName,
} from './session-names.ts';
import { getSessionState, mergeSessionState, updateSessionState } from './session-state.ts';
import {
  countSessions,
  createSession,
  deleteSessionByUser,
  ensureDeviceSession,
  getOrCreateBuilderSession,
  getOrCreateLatestSession,
  getOrCreatePreviewSession,
  getSession,
  listSessions,
  loadSessionForViewer,
  runtimeTemplateName,
} from './session-store.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  for (const id of ['owner', 'guest-like', 'other']) await addUser(id);
  for (const id of ['app', 'second']) await addApp(id, 'owner');
});
// Restores the clock here and not in the test, so that a failed expectation can't leave a fake
// date to the next test.
afterEach(() => {
  vi.useRealTimers();
  data.close();
});

/**
 * Bypasses `createSession`, which sets the creation time itself. Omitted columns take the table's
 * defaults, so these rows are runtime sessions unless `kind` is given.
 */
const insert = (id: string, createdAt: number, values: Partial<typeof sessions.$inferInsert> = {}) =>
  db.insert(sessions).values({ id, ownerId: 'owner', appId: 'app', createdAt: new Date(createdAt), ...values });

test('pagination continues at the cursor, even among sessions with equal timestamps', async () => {
  // Inserted out of order with one shared time, so only the id can put them in sequence.
  for (const id of ['b', 'd', 'a', 'c']) await insert(id, 20, { userId: 'owner' });
  await insert('old', 10, { userId: 'owner' });
  // This row and the next are the newest, so they would head the page if the filter by user or by
  // kind failed.
  await insert('foreign', 30, { userId: 'other' });
  await insert('build', 30, { kind: 'builder' });
  const owner = { userId: 'owner' };
  const first = await listSessions('owner', 'app', 'runtime', owner, { limit: 2 });
  expect(first.map(session => session.id)).toEqual(['d', 'c']);
  const rest = await listSessions('owner', 'app', 'runtime', owner, { before: first[1] as (typeof first)[0] });
  expect(rest.map(session => session.id)).toEqual(['b', 'a', 'old']);
  // The five are a, b, c, d and `old`. Without an owner `foreign` counts too, which makes six;
  // `build` is of another kind.
  expect(await countSessions('owner', 'app', 'runtime', owner)).toBe(5);
  expect(await countSessions('owner', 'app')).toBe(6);
  // `build` has no user, yet it is found: the owner is ignored for kinds other than runtime.
  expect(await listSessions('owner', 'app', 'builder', owner)).toHaveLength(1);
  expect(await listSessions('other', 'app')).toEqual([]);
});

test('who may see which session', async () => {
  await insert('mine', 1, { userId: 'other' });
  await insert('device', 1, { userId: 'other', kind: 'device' });
  await insert('guests', 1, { guestId: 'g' });
  await insert('guest-build', 1, { guestId: 'g', kind: 'builder' });
  await insert('build', 1, { kind: 'builder' });
  const ids = ['mine', 'device', 'guests', 'guest-build', 'build', 'none'];
  // Keeps the order of `ids` and drops the sessions that came back as null.
  const seen = async (viewer: Parameters<typeof loadSessionForViewer>[0]) => {
    const found = await Promise.all(ids.map(id => loadSessionForViewer(viewer, id)));
    return found.flatMap(session => session?.id ?? []);
  };
  expect(await seen(deviceViewer('other'))).toEqual(['mine', 'device']);
  // Owning the app shows its builder sessions, even one that carries a guest id, but none of the
  // runtime or device sessions.
  expect(await seen(deviceViewer('owner'))).toEqual(['guest-build', 'build']);
  // All but `none`, which doesn't exist.
  expect(await seen(deviceViewer('x', 'admin'))).toHaveLength(5);
  expect(await seen({ kind: 'guest', guestId: 'g', owner: { guestId: 'g' } })).toEqual(['guests']);
  expect((await getSession('owner', 'app', 'mine'))?.id).toBe('mine');
  expect(await getSession('owner', 'second', 'mine')).toBeNull();
  expect(await getSession('other', 'app', 'mine')).toBeNull();
});

test('opening an app resumes the newest session, and concurrent opens share one new session', async () => {
  const owner = { userId: 'owner' };
  // Only `Date` is faked, so real timers keep working for the asynchronous calls. The expected
  // names hold only in a time zone west of Greenwich: there both this moment and midnight UTC
  // below fall on 7 March.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2025, 2, 7, 23, 30) });
  const open = () => getOrCreateLatestSession('owner', 'app', owner, { step: 1 }, 'Notes');
  // Both calls start before either has created a row. The second waits in the queue and then finds
  // the session of the first.
  const [first, second] = await Promise.all([open(), open()]);
  expect(second).toEqual(first);
  expect(first).toMatchObject({ name: 'Notes · 2025-03-07', nameLocked: false, userId: 'owner', guestId: null });
  expect(await getSessionState('owner', first.id)).toEqual({ step: 1, __onCreateRan: false });
  // Moves the clock so that the next session is strictly newer. With equal times the random ids
  // would decide which one is resumed.
  vi.setSystemTime(Date.UTC(2025, 2, 8));
  const newer = await createSession('owner', 'app', owner);
  expect((await open()).id).toBe(newer.id);
  expect((await getOrCreateLatestSession('owner', 'app', { guestId: 'g' })).name).toBeNull();
  // West of Greenwich it is still the day before.
  expect(runtimeTemplateName('  ', new Date())).toBe('Session · 2025-03-07');

  const build = await getOrCreateBuilderSession('owner', 'app');
  expect(build).toMatchObject({ kind: 'builder', name: 'Builder', userId: null });
  expect((await getOrCreateBuilderSession('owner', 'app')).id).toBe(build.id);
  expect(await getOrCreatePreviewSession('owner', 'app', {})).toMatchObject({ name: 'Builder preview' });
  // The wrong tenant: nothing is deleted, so the same builder session is found again.
  await deleteSessionByUser('other', build.id);
  expect((await getOrCreateBuilderSession('owner', 'app')).id).toBe(build.id);
  await deleteSessionByUser('owner', build.id);
  expect((await getOrCreateBuilderSession('owner', 'app')).id).not.toBe(build.id);
});

test('a desktop session gets exactly one service row, under its own id', async () => {
  const id = '0b9f7a52-6c1d-4e7f-9a3b-2f6d8c4e1a70';
  const viewer = deviceViewer('other');
  // Whichever insert comes second does nothing, and both calls then load the same row.
  const anchors = await Promise.all([1, 2].map(() => ensureDeviceSession(viewer, 'owner', 'app', id)));
  expect(anchors).toEqual([anchors[0], anchors[0]]);
  expect(anchors[0]).toMatchObject({ id, kind: 'device', userId: 'other', appId: 'app' });
  expect(await ensureDeviceSession(viewer, 'owner', 'second', id)).toBeNull();
  // This viewer can't see the existing row, and inserting its id conflicts, so the second load
  // finds nothing visible either.
  expect(await ensureDeviceSession(deviceViewer('guest-like'), 'owner', 'app', id)).toBeNull();
  expect(await ensureDeviceSession(viewer, 'owner', 'app', 'not-a-session')).toBeNull();
});

test.each([
  ['an object', '{"a":{"x":5},"c":4}', { a: { x: 5, y: 2 }, c: 4, b: 3 }],
  ['one encoded again', JSON.stringify('{"a":null}'), { a: null, b: 3 }],
  ['a list', '[1]', { a: { x: 1, y: 2 }, b: 3 }],
  ['a text that is none', JSON.stringify('{oops'), { a: { x: 1, y: 2 }, b: 3 }],
  ['no JSON at all', '{oops', { a: { x: 1, y: 2 }, b: 3 }],
  [
    'a state that names a prototype',
    '{"__proto__":{"z":1}}',
    JSON.parse('{"__proto__":{"z":1},"a":{"x":1,"y":2},"b":3}'),
  ],
])('a stored state that is %s is read and completed', async (_, stored, state) => {
  await insert('s', 1);
  // Written as raw text, because the typed column would encode the value and the broken cases
  // couldn't be stored.
  data.sqlite.prepare("UPDATE sessions SET state = ? WHERE id = 's'").run(stored);
  // Missing keys are filled in nested objects too: a stored `a` of `{x: 5}` keeps its 5 and gains
  // `y: 2`. A stored null counts as present and stays.
  expect(await getSessionState('owner', 's', { a: { x: 1, y: 2 }, b: 3 })).toEqual(state);
});

test('writes to one session are applied in call order, and reads wait for them', async () => {
  await insert('s', 1);
  // Not awaited, so the order of the calls alone decides. The first write leaves `deep` at 7;
  // `deep..a` skips the empty part and replaces 7 with `{a: 1}`, and `...` names no key and sets
  // nothing. The last adds `b`, while the path through `__proto__` has no effect.
  const writes = [
    updateSessionState('owner', 's', { n: 1, deep: 7 }),
    mergeSessionState('owner', 's', { 'deep..a': 1, '...': 0 }),
    mergeSessionState('owner', 's', { 'deep.b': 2, '__proto__.polluted': true }),
  ];
  // Reads before the writes are awaited: the read joins the same queue and so sees all three.
  expect(await getSessionState('owner', 's')).toEqual({ n: 1, deep: { a: 1, b: 2 } });
  await Promise.all(writes);
  expect({}).not.toHaveProperty('polluted');
  // The tenant doesn't match, so the empty state replaces nothing.
  await updateSessionState('other', 's', {});
  expect(await getSessionState('owner', 's')).toHaveProperty('n');
  expect(await getSessionState('owner', 'none', { a: 1 })).toEqual({ a: 1 });
});

test('user-set names take precedence over automatic ones', async () => {
  await insert('s', 1);
  const name = async () => (await db.select().from(sessions).where(eq(sessions.id, 's')).get())?.name;
  // Whitespace alone normalizes to an empty name, which is never written, so the session still
  // counts as unnamed for the next call.
  expect(await autoNameSessionIfBlank('owner', 's', ' \n')).toBeNull();
  expect(await autoNameSessionIfBlank('owner', 's', ' buy\u00a0\n milk ')).toBe('buy milk');
  expect(await autoNameSessionIfBlank('owner', 's', 'later')).toBeNull();
  expect(await nameSessionIfUnlocked('owner', 's', '  ')).toBeNull();
  // Passing false leaves the session unlocked, which the following calls depend on.
  expect(await nameSessionIfUnlocked('owner', 's', 'x'.repeat(100), false)).toBe('x'.repeat(80));
  // The emoji takes two UTF-16 units, so the text has 81. Cutting at 80 leaves half of the pair,
  // which is removed, and 79 remain.
  expect(await nameSessionIfUnlocked('owner', 's', `${'x'.repeat(79)}😀`, false)).toBe('x'.repeat(79));
  expect(await nameSessionIfUnlocked('other', 's', 'theirs')).toBeNull();
  // Locks by default, so the automatic name `Groceries` below is refused, while the user's rename
  // still goes through.
  expect(await nameSessionIfUnlocked('owner', 's', 'Shopping')).toBe('Shopping');
  expect(await sessionAcceptsAutoName('owner', 's')).toBe(false);
  expect(await nameSessionIfUnlocked('owner', 's', 'Groceries')).toBeNull();
  expect(await renameSessionByUser('owner', 's', 'Mine')).toBe('Mine');
  expect(await name()).toBe('Mine');
  // A blank name clears the stored one and lifts the lock, so automatic naming is possible again.
  expect(await renameSessionByUser('owner', 's', '   ')).toBeNull();
  expect(await name()).toBeNull();
  expect(await sessionAcceptsAutoName('owner', 's')).toBe(true);
  // A missing session accepts no name, because only a stored lock of exactly false counts.
  expect(await sessionAcceptsAutoName('owner', 'none')).toBe(false);
});
