import { checkSpecAgainstHost } from '#platform/dsl/compatibility/compatibility.ts';
import { compareSemver, HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import type { AvailableUpdate, InstalledApp } from '#rarezaz/shared/installed-app.ts';
import type { CloudCalls, OfferedUpdate } from '../cloud/endpoints.ts';
import type { AppStore } from './apps.ts';

/**
 * Marks installed apps that the service has revoked or has an update for. Never installs or deletes anything, and
 * leaves all marks unchanged if the service can't be reached.
 */
export async function reconcileInstalledApps(
  store: AppStore,
  cloud: Pick<CloudCalls, 'checkRevocations' | 'checkUpdates'>,
): Promise<InstalledApp[]> {
  const apps = await store.list();
  if (apps.length === 0) return apps;
  try {
    const installed = apps.map(({ id: appId, versionId }) => ({ appId, versionId }));
    const [{ revoked }, { updates }] = await Promise.all([
      cloud.checkRevocations(installed),
      cloud.checkUpdates(installed),
    ]);
    const revokedIds = new Set(revoked.map(({ appId }) => appId));
    const offers = new Map(updates.map(update => [update.appId, update]));
    for (const { id, versionId, revoked: wasRevoked, updateAvailable } of apps) {
      // Reinstalled during the request: the response is about another version.
      if (store.installedVersion(id) !== versionId) continue;
      if (revokedIds.has(id) !== wasRevoked) store.setRevoked(id, !wasRevoked);
      const offer = offers.get(id);
      if (offer || updateAvailable) store.setUpdateAvailable(id, offer ? toAvailableUpdate(offer) : null);
    }
  } catch (error) {
    console.warn('[reconcile] skipped:', (error as Error).message);
  }
  return store.list();
}

/** Checks an offered version's requirements against this host. */
export function toAvailableUpdate({ latestVersionId, requires }: OfferedUpdate): AvailableUpdate {
  const { report, minHostVersion } = checkSpecAgainstHost(null, requires);
  const compatible = report.ok && compareSemver(minHostVersion, HOST_VERSION) <= 0;
  return { versionId: latestVersionId, compatible, minHostVersion };
}
