/*
 * Checks which document of an app, draft or published version, each kind of viewer or caller gets,
 * and when they get none. The draft and the version carry different names, so a test can tell from
 * the name which one was loaded. Viewing goes through loadAppForViewer and running through
 * loadEffectiveSpec, which follow different rules: an owner sees the version unless the draft is
 * asked for, but as the calling user runs the draft. Two short tests at the end cover the app
 * list's columns and the remix setting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { appMembers, appShareLinks, apps, appVersions, sessions, systemSettings } from '#infra/db/schema.ts';
import { addApp, addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { deviceViewer } from '#test/support/data/viewers.ts';
import { isRemixEnabled } from '../settings/remix-config.ts';
import { appListSelect } from './app-list.ts';
import { type AppCaller, loadAppById, loadAppForViewer, loadEffectiveSpec, loadPublishedSpec } from './load.ts';
import { hashShareToken, isValidShareForApp } from './share-links.ts';
import { getCurrentVersion } from './versions.ts';

const at = new Date(0);
const draft = appSpec({ meta: { id: 'app', name: 'Draft' } });
const frozen = appSpec({ meta: { id: 'app', name: 'Version' } });
const owner = deviceViewer('owner');
const stranger = deviceViewer('stranger');

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  for (const id of ['owner', 'stranger', 'member']) await addUser(id);
});
afterEach(() => {
  vi.useRealTimers();
  data.close();
});

/**
 * Adds a version with the frozen document and points the app at it. The app must exist already,
 * since the UPDATE would otherwise match no row; a second call with another number moves the
 * pointer to that version.
 */
async function publish(appId: string, versionNumber = 1) {
  const version = { ownerId: 'owner', appId, versionNumber, spec: frozen, source: 'initial', createdAt: at } as const;
  await db.insert(appVersions).values({ id: `${appId}-v${versionNumber}`, ...version });
  data.sqlite.prepare('UPDATE apps SET published_version_id = ? WHERE id = ?').run(`${appId}-v${versionNumber}`, appId);
}

/** What a viewer gets: the document's name, whether the app is published, and the version id. */
async function seen(...args: Parameters<typeof loadAppForViewer>) {
  const app = await loadAppForViewer(...args);
  return app && [app.spec.meta.name, app.published, app.specVersionId];
}

test('an app that was never published is shown to its owner and to admins', async () => {
  await addApp('app', 'owner', { spec: draft, visibility: 'public' });
  for (const viewer of [owner, deviceViewer('x', 'admin')])
    for (const options of [{}, { draft: true }])
      expect(await seen(viewer, 'app', options)).toEqual(['Draft', false, null]);
  // Public visibility lets these viewers past the access check, but without a version there is
  // nothing for them to see, and their request for a draft is ignored.
  for (const viewer of [stranger, null]) expect(await seen(viewer, 'app', { draft: true })).toBeNull();
  expect(await seen(owner, 'none')).toBeNull();
  expect(await loadAppById('owner', 'app')).toMatchObject({ ownerId: 'owner', hasPerUserData: false, spec: draft });
  expect(await loadAppById('stranger', 'app')).toBeNull();
});

test('a private published app opens to its owner, its active members and holders of a live link', async () => {
  await addApp('app', 'owner', { spec: draft });
  await addApp('other', 'owner');
  await publish('app');
  const version = ['Version', true, 'app-v1'];
  expect(await seen(owner, 'app')).toEqual(version);
  expect(await seen(owner, 'app', { draft: true })).toEqual(['Draft', true, null]);
  expect(await seen(stranger, 'app')).toBeNull();
  const person = { appId: 'app', roles: [], createdAt: at };
  await db.insert(appMembers).values([
    { id: '1', userId: 'member', email: 'm', status: 'active', ...person },
    { id: '2', userId: 'stranger', email: 's', status: 'requested', ...person },
  ]);
  // An active membership opens the app but not its draft, so the request for one is answered with
  // the version.
  expect(await seen(deviceViewer('member'), 'app', { draft: true })).toEqual(version);
  expect(await seen(stranger, 'app')).toBeNull();

  const now = Date.UTC(2026, 0, 1);
  // Only Date is faked, so real timers keep running while the clock stands still. That makes the
  // expiry edge exact: a link that ends 1 ms from now is live, one that ends now is over.
  vi.useFakeTimers({ toFake: ['Date'], now });
  const link = (token: string, values: Partial<typeof appShareLinks.$inferInsert> = {}) =>
    db
      .insert(appShareLinks)
      .values({ id: token, appId: 'app', tokenHash: hashShareToken(token), createdAt: at, ...values });
  await link('live', { expiresAt: new Date(now + 1) });
  await link('permanent');
  await link('over', { expiresAt: new Date(now) });
  await link('revoked', { revokedAt: at });
  await link('elsewhere', { appId: 'other' });
  for (const shareToken of ['live', 'permanent']) expect(await seen(null, 'app', { shareToken })).toEqual(version);
  for (const shareToken of ['over', 'revoked', 'elsewhere', 'unknown', ''])
    expect(await seen(stranger, 'app', { shareToken })).toBeNull();
  // The link itself is valid, so it was refused above only because it belongs to another app.
  expect(await isValidShareForApp('other', 'elsewhere')).toBe(true);
});

test('a broken draft affects only its owner', async () => {
  await addApp('app', 'owner', { visibility: 'public' });
  await publish('app');
  // The first text is JSON but no valid document, the second doesn't even parse.
  for (const broken of ['{"version":"0.1"}', 'no JSON']) {
    data.sqlite.prepare('UPDATE apps SET spec = ?').run(broken);
    expect(await seen(stranger, 'app')).toEqual(['Version', true, 'app-v1']);
    // Without the draft option, the owner's view doesn't touch the broken text either.
    expect(await seen(owner, 'app')).toEqual(['Version', true, 'app-v1']);
    await expect(seen(owner, 'app', { draft: true })).rejects.toThrow();
    await db.insert(sessions).values({ id: broken, ownerId: 'owner', appId: 'app', createdAt: at });
    expect((await loadEffectiveSpec('owner', 'app', { sessionId: broken }))?.meta.name).toBe('Version');
  }
});

test('the author runs the draft, everybody else the published version', async () => {
  await addApp('app', 'owner', { spec: draft });
  const session = { ownerId: 'owner', appId: 'app', createdAt: at };
  await db.insert(sessions).values([
    { id: 'run', ...session },
    { id: 'preview', kind: 'preview', ...session },
    { id: 'own desktop', kind: 'device', userId: 'owner', ...session },
    { id: 'desktop', kind: 'device', userId: 'stranger', ...session },
    { id: 'elsewhere', kind: 'preview', ...session, ownerId: 'stranger' },
  ]);
  const runs = async (caller: AppCaller) => (await loadEffectiveSpec('owner', 'app', caller))?.meta.name;
  expect(await loadPublishedSpec('owner', 'app')).toBeNull();
  // With nothing published, even a session that would run the version falls back to the draft.
  expect(await runs({ sessionId: 'run' })).toBe('Draft');
  await publish('app');
  await publish('app', 2);
  const [author, visitor, guest] = (['owner', 'stranger', 'g'] as const).map(
    id => ({ kind: id === 'g' ? 'guest' : 'user', id }) as const,
  );
  // An existing session outranks the viewer: 'run' gives even the author the version, and a
  // desktop session is judged by its own user. 'elsewhere' belongs to another owner, so it doesn't
  // count here and the viewer decides. A scheduled call gets the draft before any session is
  // looked up.
  const callers: [AppCaller, string][] = [
    [{}, 'Version'],
    [{ viewer: guest }, 'Version'],
    [{ viewer: visitor }, 'Version'],
    [{ viewer: visitor, sessionId: 'elsewhere' }, 'Version'],
    [{ sessionId: 'desktop' }, 'Version'],
    [{ viewer: author, sessionId: 'run' }, 'Version'],
    [{ viewer: author }, 'Draft'],
    [{ sessionId: 'own desktop' }, 'Draft'],
    // A preview may show the app as a guest sees it.
    [{ viewer: guest, sessionId: 'preview' }, 'Draft'],
    [{ scheduled: true }, 'Draft'],
  ];
  expect(await Promise.all(callers.map(([caller]) => runs(caller)))).toEqual(callers.map(([, name]) => name));
  // Ownership is checked before the session, so a wrong owner gets null and not the draft.
  expect(await loadEffectiveSpec('stranger', 'app', { sessionId: 'run' })).toBeNull();
  expect((await getCurrentVersion('owner', 'app'))?.versionNumber).toBe(2);
  expect(await getCurrentVersion('stranger', 'app')).toBeNull();
});

test('the app list does not load whole documents', async () => {
  await addApp('plain', 'owner');
  await addApp('agents', 'owner', { spec: appSpec({ agents: {} }) });
  const rows = await db.select(appListSelect).from(apps).orderBy(apps.id);
  // The meta part comes as JSON text and the flag as 1 or 0. An empty agents object already counts
  // as having an agent.
  expect(rows.map(row => [row.id, row.metaJson, row.hasAgent])).toEqual([
    ['agents', '{"id":"app","name":"App"}', 1],
    ['plain', '{"id":"app","name":"App"}', 0],
  ]);
});

test('remixing is enabled only when the setting is exactly true', async () => {
  expect(await isRemixEnabled()).toBe(false);
  // Truthy values other than the boolean, such as 1 or the text 'true', must not enable it.
  for (const [value, enabled] of [
    ['true', false],
    [1, false],
    [true, true],
  ] as const) {
    await db.delete(systemSettings);
    await db.insert(systemSettings).values({ key: 'apps.allowRemix', value, updatedAt: at });
    expect(await isRemixEnabled()).toBe(enabled);
  }
});
