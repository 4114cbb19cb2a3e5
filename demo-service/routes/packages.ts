/*
 * Hands out signed packages of apps and tells hosts how their installed copies stand. A package is
 * packed from the draft or the published version; a later verify call checks its proof, then the
 * app's revocation, then who wrote it. The update and revocation routes compare a list of
 * installed versions with the app map.
 */
import { fieldAt } from '#base/records.ts';
import { computeSpecRequirements } from '#platform/dsl/compatibility/requirements.ts';
import type { InstalledVersion, PackageProof, PackageVerdict } from '#rarezaz/main/cloud/endpoints.ts';
import { type Routes, refuse, type ServiceCall } from '../http.ts';
import { draftVersionId } from '../service-state.ts';

const installedOf = (call: ServiceCall) => call.json<{ installed: InstalledVersion[] }>().installed;

export const PACKAGE_ROUTES: Routes = {
  'GET /api/rarezaz/apps/:appId/package': ({ params, query, user }, { apps, signer }) => {
    const app = apps.get(params.appId ?? '');
    const isDraft = query.version === 'draft';
    // A missing app and another user's draft get the same answer, so the reply does not tell which
    // of the two it was.
    if (!app || (isDraft && app.ownerId !== user?.id)) return refuse(404, 'App not found');
    const version = isDraft ? { versionId: draftVersionId(app), spec: app.spec } : app.published;
    if (!version) return refuse(404, 'This app has no published version', 'unpublished');
    return new Response(signer.pack({ ...version, author: { userId: app.ownerId }, assets: app.assets }));
  },
  'POST /api/rarezaz/verify': (call, { apps, users, signer }): PackageVerdict => {
    const { manifest, signature, contentHash } = call.json<PackageProof>();
    // A bad signature ends the check before anything in the manifest is looked at.
    if (!signer.verify(contentHash, String(fieldAt(signature, 'value')))) return { ok: false, reason: 'bad_signature' };
    // An app that the service does not know is not treated as revoked and goes on to the author
    // lookup.
    if (apps.get(String(fieldAt(manifest, 'app', 'id')))?.isRevoked) {
      return { ok: false, reason: 'revoked', revoked: true };
    }
    // An unknown author does not fail the verdict: the package then counts as `unreviewed` and
    // carries no author.
    const author = users.get(String(fieldAt(manifest, 'author', 'userId')));
    return {
      ok: true,
      provenance: author && author.id === call.user?.id ? 'own' : 'unreviewed',
      author: author && { userId: author.id, username: author.username, displayName: author.displayName },
    };
  },
  'POST /api/rarezaz/updates': (call, { apps }) => ({
    updates: installedOf(call).flatMap(({ appId, versionId }) => {
      const published = apps.get(appId)?.published;
      // An empty array adds nothing to the `flatMap` result, so unknown, unpublished and
      // up-to-date apps drop out. Changes to the draft do not show up here until they are
      // published.
      if (!published || published.versionId === versionId) return [];
      return { appId, latestVersionId: published.versionId, requires: computeSpecRequirements(published.spec) };
    }),
  }),
  'POST /api/rarezaz/revocations': (call, { apps }) => ({
    revoked: installedOf(call).flatMap(({ appId }) => (apps.get(appId)?.isRevoked ? { appId } : [])),
  }),
};
