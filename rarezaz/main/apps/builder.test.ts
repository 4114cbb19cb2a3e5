import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { refuse } from '#demo-service/http.ts';
import type { ServiceApp } from '#demo-service/service-state.ts';
import { EMPTY_TOKEN_STATS } from '#rarezaz/shared/builder.ts';
import { type InstallFixture, notesSpec, openInstallFixture } from '#test/support/host/install-fixture.ts';
import { installPreview, openBuilder, syncBuilderPreview } from './builder.ts';
import { installFromCloud } from './installer.ts';
import { reconcileInstalledApps } from './reconcile.ts';

let device: InstallFixture;
let app: ServiceApp;
beforeEach(async () => {
  device = await openInstallFixture();
  app = device.service.addApp(notesSpec());
});
afterEach(() => device.close());

test('installs the draft and opens the requested session, or else the current one', async () => {
  app.builderSessions.push({ id: 'older', name: 'Older' });
  device.service.answerWith('/api/build/turn-state', ({ query }) => ({ live: true, messages: [query.sessionId] }));
  const current = await openBuilder(device, 'notes', 'unknown');
  expect(current).toMatchObject({
    app: { provenance: 'own', verified: false },
    builderSession: app.builderSessions[0],
    modelTier: 'basic',
    liveTurnActive: true,
    landingUrl: `${device.service.url}/apps/notes`,
  });
  expect(await openBuilder(device, 'notes', 'older')).toMatchObject({
    builderSession: { id: 'older' },
    modelTier: null,
    initialMessages: ['older'],
    previewSessionId: current.previewSessionId,
  });
});

test('opens without the turn state and token usage, and drops an unknown tier', async () => {
  const draft = { ...(await device.cloud.ownAppSpec('notes')), liveTurnActive: true, builderModelTier: 'ultra' };
  device.service.answerWith('/api/rarezaz/apps/notes/spec', () => draft);
  for (const path of ['turn-state', 'token-usage'])
    device.service.answerWith(`/api/build/${path}`, () => refuse(500, 'Down'));
  expect(await openBuilder(device, 'notes')).toMatchObject({
    liveTurnActive: true,
    modelTier: null,
    initialMessages: [],
    historyFailure: 'Down',
    initialTokenStats: EMPTY_TOKEN_STATS,
  });
});

test('shows the newest draft if a turn ends during the opening', async () => {
  const path = '/api/rarezaz/apps/notes/spec';
  const before = { ...(await device.cloud.ownAppSpec('notes')), liveTurnActive: true };
  const newest = notesSpec({ pages: { main: { type: 'Page', children: [{ type: 'Text', content: 'New' }] } } });
  device.service.answerWith(path, () => {
    device.service.answerWith(path);
    device.service.addApp(newest);
    return before;
  });
  expect(await openBuilder(device, 'notes')).toMatchObject({ spec: newest, liveTurnActive: false });
});

test('updates are offered after a look at the published version, but not for a newer draft', async () => {
  const offer = async () => (await device.apps.get('notes'))?.updateAvailable;
  const publish = async (versionId: string) => {
    device.service.publish('notes', versionId);
    await reconcileInstalledApps(device.apps, device.cloud);
  };
  await openBuilder(device, 'notes');
  const shown = device.apps.installedContent('notes');
  await publish('v1');
  expect(await offer()).toBeNull();

  // Now the draft itself.
  device.service.publish('notes');
  await openBuilder(device, 'notes');
  expect(await offer()).toBeNull();
  // An open window isn't called outdated.
  expect(device.apps.installedContent('notes')).toBe(shown);

  await publish('v2');
  expect(await offer()).toMatchObject({ versionId: 'v2' });
  await installPreview(device, 'notes', app.spec);
  expect(await offer()).toBeNull();
});

test('an incompatible draft opens on the previous install, and fails without one', async () => {
  const previous = await openBuilder(device, 'notes');
  const future = notesSpec({ pages: { main: { type: 'Page', children: [{ type: 'Hologram' }] } } });
  device.service.addApp(future);
  expect(await openBuilder(device, 'notes')).toMatchObject({ app: previous.app, spec: future });
  await device.apps.remove('notes');
  await expect(openBuilder(device, 'notes')).rejects.toThrow('This app needs Kivo Rarezaz ≥');
});

test('the preview sync copies rows and missing assets, and changes nothing while signed out', async () => {
  await openBuilder(device, 'notes');
  const account = (await device.cloud.me())?.id;
  app.collections.items = [
    { _id: 'a', _version: 2, _createdBy: account, readers: [account], votes: { [`${account}`]: 1 } },
    { _id: 'b' },
  ];
  app.assets.set('logo.svg', { bytes: new Uint8Array(1), mimeType: 'image/svg+xml' });
  expect(await syncBuilderPreview(device, 'notes')).toEqual({ collections: 2, assets: 1 });
  expect(await syncBuilderPreview(device, 'notes')).toEqual({ collections: 2, assets: 0 });

  device.service.answerWith('/api/apps/notes/data', () => refuse(500, 'Down'));
  await expect(syncBuilderPreview(device, 'notes')).rejects.toMatchObject({ status: 500 });
  // A service may answer a guest with the guest's own, empty, data.
  device.service.answerWith('/api/apps/notes/data', () => ({ collections: { items: [] } }));
  device.cloud.logout();
  await expect(syncBuilderPreview(device, 'notes')).rejects.toMatchObject({ status: 401 });
  expect(device.service.calls.at(-1)?.user).toBeDefined();
  expect(await device.db('query')).toEqual([
    { _id: 'a', _version: 2, _createdBy: 'device', readers: ['device'], votes: { device: 1 } },
    { _id: 'b', _version: 0 },
  ]);
});

describe('a draft from a turn', () => {
  const draft = (rarezaz: object, more = {}) =>
    notesSpec({ meta: { id: 'notes', name: 'Draft', target: 'rarezaz', rarezaz, ...more } });
  const install = (spec: unknown, mayAsk?: boolean) => installPreview(device, 'notes', spec, mayAsk);
  const abilities = async () => (await device.apps.get('notes'))?.abilities;
  const asked = () => device.shell.dialogs.map(dialog => 'detail' in dialog && dialog.detail?.match(/(?<=• ).*/g));
  const clipboard = draft({ permissions: { clipboard: true } });
  const everything = draft({
    permissions: { fs: { read: ['home', 'picked'] }, clipboard: true, shell: true, notifications: true },
    launchAtLogin: true,
    shortcuts: ['global', 'window'].map(scope => ({ accelerator: 'Ctrl+K', scope, actions: [] })),
  });
  const ALLOW = 1;
  beforeEach(() => openBuilder(device, 'notes'));

  test('replaces the local one only if it is compatible and of the same app', async () => {
    expect(await install(draft({}))).toMatchObject({ compatible: true, missing: [] });
    const installed = { name: 'Draft', source: 'own', provenance: 'own', author: { username: 'demo' } };
    expect(await device.apps.get('notes')).toMatchObject({
      ...installed,
      versionId: expect.stringMatching(/^draft:[0-9a-z]+$/),
    });
    const future = notesSpec({ pages: { main: { type: 'Page', children: [{ type: 'FutureWidget' }] } } });
    expect(await install(future)).toMatchObject({ compatible: false, missing: [{ name: 'FutureWidget' }] });
    expect(await install(draft({}, { id: 'other' }))).toMatchObject({ compatible: false });
    expect(await device.apps.list()).toMatchObject([installed]);
  });

  test('gets new rights only once the user allows them on request', async () => {
    expect(await install(clipboard)).toMatchObject({ compatible: true, withheld: ['clipboard'] });
    expect(asked()).toEqual([]);
    expect(await install(clipboard, true)).toMatchObject({ withheld: ['clipboard'] });
    expect([asked(), await abilities()]).toEqual([[['Read and replace what you have copied']], ['internet']]);

    device.shell.answers.messageBox = ALLOW;
    expect(await install(everything, true)).toMatchObject({ withheld: [] });
    expect(asked()[1]).toHaveLength(7);
    await install(everything);
    expect([asked().length, (await abilities())?.length]).toEqual([2, 8]);
  });

  test('asks for its rights when it is installed, not whenever it is opened', async () => {
    device.service.addApp(everything);
    expect((await openBuilder(device, 'notes')).withheld).toHaveLength(7);
    expect((await device.apps.rarezazMeta('notes'))?.rarezaz?.shortcuts).toMatchObject([{ scope: 'window' }]);
    expect([asked().length, await abilities()]).toEqual([0, ['internet']]);
    device.shell.answers.messageBox = ALLOW;
    await installFromCloud(device, 'notes', 'draft');
    expect([asked().length, (await abilities())?.length]).toEqual([1, 8]);
    await device.apps.remove('notes');
    device.shell.answers.messageBox = 0;
    // The user leaves the screen and comes back while the question is open.
    await Promise.all([openBuilder(device, 'notes'), openBuilder(device, 'notes')]);
    expect(asked()).toHaveLength(2);
  });

  test('that arrives while the user is asked about an older one replaces it', async () => {
    const { promise, resolve } = Promise.withResolvers<number>();
    const question = vi.spyOn(device.shell, 'showMessageBox').mockReturnValueOnce(promise);
    const older = install(clipboard, true);
    await vi.waitFor(() => expect(question).toHaveBeenCalled());
    const newer = install(draft({}, { name: 'Newest' }));
    resolve(ALLOW);
    await Promise.all([older, newer]);
    expect(await device.apps.get('notes')).toMatchObject({ name: 'Newest', abilities: ['internet'] });
  });
});
