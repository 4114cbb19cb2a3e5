import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { compileAccessPolicy } from '#platform/dsl/access/access.ts';
import type { VersionPage } from '#rarezaz/shared/app-console.ts';
import { type Routes, refuse, withOwnApp } from '../http.ts';
import { draftVersionId, type ServiceApp } from '../service-state.ts';

const PageQuery = z.object({
  limit: z.coerce.number().int().min(1).max(100).default(20),
  /** A version number. */
  before: z.coerce.number().int().default(Number.POSITIVE_INFINITY),
});

const findVersion = ({ versions }: ServiceApp, id: string | undefined) => versions.find(version => version.id === id);
const noSuchVersion = (): Response => refuse(404, 'Version not found');

export const VERSION_ROUTES: Routes = {
  'GET /api/apps/:appId/versions': withOwnApp((app, { query }): VersionPage => {
    const { limit, before } = PageQuery.parse(query);
    const older = app.versions.filter(({ versionNumber }) => versionNumber < before);
    const versions = older.slice(0, limit).map(({ spec: _, ...version }) => version);
    return { versions, nextBefore: older.length > limit ? (versions.at(-1)?.versionNumber ?? null) : null };
  }),
  'POST /api/apps/:appId/versions/:versionId/branch': withOwnApp((app, { params }, service) => {
    const version = findVersion(app, params.versionId);
    if (!version) return noSuchVersion();
    const { versionNumber } = service.saveDraft(app, version.spec, 'branch', `v${version.versionNumber}`);
    return { versionNumber };
  }),
  'GET /api/apps/:appId/versions/:versionId/access': withOwnApp((app, { params }) => {
    const version = findVersion(app, params.versionId);
    if (!version) return noSuchVersion();
    const policy = compileAccessPolicy(version.spec);
    const livePolicy = app.published && compileAccessPolicy(app.published.spec);
    return { roles: version.spec.access?.roles ?? [], policy, differsFromLive: !isDeepStrictEqual(policy, livePolicy) };
  }),
  'POST /api/apps/:appId/publish': withOwnApp((app, call) => {
    const version = findVersion(app, z.object({ versionId: z.string() }).parse(call.json()).versionId);
    if (!version) return noSuchVersion();
    const { versionNumber, spec } = version;
    app.published = { versionId: draftVersionId({ spec, assets: app.assets }), versionNumber, spec };
    return { publishedVersionNumber: versionNumber };
  }),
};
