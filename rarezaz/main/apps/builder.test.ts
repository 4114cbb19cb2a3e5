import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse } from '#demo-service/http.ts';
import type { ServiceApp } from '#demo-service/service-state.ts';
import { EMPTY_TOKEN_STATS } from '#rarezaz/shared/builder.ts';
import { type InstallFixture, notesSpec, openInstallFixture } from '#test/support/host/install-fixture.ts';
import { openBuilder, syncBuilderPreview } from './builder.ts';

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
    initialTokenStats: EMPTY_TOKEN_STATS,
  });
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
  app.collections.items = [{ _id: 'a', _version: 2, _createdBy: account, readers: [account] }, { _id: 'b' }];
  app.assets.set('logo.svg', { bytes: new Uint8Array(1), mimeType: 'image/svg+xml' });
  expect(await syncBuilderPreview(device, 'notes')).toEqual({ collections: 2, assets: 1 });
  expect(await syncBuilderPreview(device, 'notes')).toEqual({ collections: 2, assets: 0 });

  // A service may answer a guest with the guest's own, empty, data.
  device.service.answerWith('/api/apps/notes/data', () => ({ collections: { items: [] } }));
  device.cloud.logout();
  await expect(syncBuilderPreview(device, 'notes')).rejects.toMatchObject({ status: 401 });
  expect(device.service.calls.at(-1)?.user).toBeDefined();
  expect(await device.db('query')).toEqual([
    { _id: 'a', _version: 2, _createdBy: 'device', readers: ['device'] },
    { _id: 'b', _version: 0 },
  ]);
});
