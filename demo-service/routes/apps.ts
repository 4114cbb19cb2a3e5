/*
 * Lists a user's apps, creates new ones and serves an app's document, files and data. The app map
 * holds the state, and `toCloudApp` reduces an entry to what the host's list shows. The spec route
 * also looks up the Builder's turn, so that a host opening an app learns whether one is still
 * running.
 */
import { randomUUID } from 'node:crypto';
import { pickAppDescription, pickAppName } from '#i18n/localized.ts';
import { specTarget } from '#platform/dsl/access/permissions.ts';
import { computeSpecRequirements } from '#platform/dsl/compatibility/requirements.ts';
import type { CloudApp } from '#rarezaz/shared/cloud.ts';
import { fileResponse, type Routes, signedIn, withOwnApp, withScripts } from '../http.ts';
import { builderTurnKey, draftVersionId, type ServiceApp } from '../service-state.ts';

/**
 * A name or description in the profile wins over the document's. An empty profile description does
 * not fall back to the document: `??` keeps it and `||` then turns it into null.
 */
const toCloudApp = ({ id, spec: { meta }, profile, published, updatedAt }: ServiceApp): CloudApp => ({
  id,
  name: profile.name ?? pickAppName(meta),
  description: (profile.description ?? pickAppDescription(meta)) || null,
  target: specTarget(meta),
  updatedAt,
  publishedVersionId: published?.versionId ?? null,
  landingPath: `/apps/${encodeURIComponent(id)}`,
});

export const APP_ROUTES: Routes = {
  'GET /api/rarezaz/apps': signedIn(({ user }, { apps }) => ({
    apps: [...apps.values()].filter(({ ownerId }) => ownerId === user?.id).map(toCloudApp),
  })),
  // A new app is empty until the Builder writes it, so it is refused like the Builder itself.
  'POST /api/apps': withScripts((_, call, service) => {
    const { target = 'web' } = call.json<{ target?: string }>();
    // The random id keeps a new app from replacing one that is already in the map.
    const meta = { id: `app-${randomUUID()}`, name: 'New app', target };
    const spec = { version: '0.1', meta, pages: { main: { type: 'Page', children: [] } } };
    return { appId: service.addApp(spec, { owner: call.user }).id };
  }),
  'GET /api/rarezaz/apps/:appId/spec': withOwnApp((app, _, { turns }) => {
    // New sessions are put at the front of the list, so the first one is the latest. It is
    // undefined for an app without sessions.
    const [builderSession] = app.builderSessions;
    return {
      spec: app.spec,
      versionId: draftVersionId(app),
      requires: computeSpecRequirements(app.spec),
      assets: [...app.assets].map(([name, { mimeType }]) => ({ name, mimeType })),
      builderSession,
      liveTurnActive: turns.get(builderTurnKey(app.id, builderSession?.id ?? ''))?.isLive ?? false,
      builderModelTier: 'basic',
    };
  }),
  'GET /api/apps/:appId/asset/:name': ({ params: { appId = '', name = '' } }, { apps }) =>
    fileResponse(apps.get(appId)?.assets.get(name)),
  'GET /api/apps/:appId/file/:fileId': ({ params: { fileId = '' } }, { files }) => fileResponse(files.get(fileId)),
  'GET /api/apps/:appId/data': withOwnApp(({ collections }) => ({ collections })),
};
