import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '#base/error-message.ts';
import { checkSpecAgainstHost } from '#platform/dsl/compatibility/compatibility.ts';
import { compareSemver, HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import type { AvailableUpdate } from '#rarezaz/shared/installed-app.ts';
import type { CloudCalls, OfferedUpdate } from '../cloud/endpoints.ts';
import type { AppStore } from './app-store.ts';

/**
 * Marks installed apps that the service has revoked or has an update for. Never installs or deletes anything, and
 * leaves all marks unchanged if the service can't be reached.
 */
export async function reconcileInstalledApps(
  store: AppStore,
  cloud: Pick<CloudCalls, 'checkRevocations' | 'checkUpdates'>,
): Promise<void> {
  try {
    const records = store.records();
    if (records.length === 0) return;
    const installed = records.map(({ appId, versionId }) => ({ appId, versionId }));
    const [{ revoked }, { updates }] = await Promise.all([
      cloud.checkRevocations(installed),
      cloud.checkUpdates(installed),
    ]);
    const revokedIds = new Set(revoked.map(({ appId }) => appId));
    const offers = new Map(updates.map(update => [update.appId, update]));
    for (const { appId, versionId, ...marks } of records) {
      const offer = offers.get(appId);
      const update = offer ? toAvailableUpdate(offer) : null;
      const isRevoked = revokedIds.has(appId);
      if (isRevoked === marks.revoked && isDeepStrictEqual(update, marks.updateAvailable)) continue;
      // Reinstalled during the request: the response is about another version.
      if (store.installedVersion(appId) !== versionId) continue;
      if (isRevoked !== marks.revoked) store.setRevoked(appId, isRevoked);
      store.setUpdateAvailable(appId, update);
    }
  } catch (error) {
    console.warn('[reconcile] skipped:', errorMessage(error));
  }
}

/** Checks an offered version's requirements against this host. */
export function toAvailableUpdate({ latestVersionId, requires }: OfferedUpdate): AvailableUpdate {
  const { report, minHostVersion } = checkSpecAgainstHost(null, requires);
  const compatible = report.ok && compareSemver(minHostVersion, HOST_VERSION) <= 0;
  return { versionId: latestVersionId, compatible, minHostVersion };
}
