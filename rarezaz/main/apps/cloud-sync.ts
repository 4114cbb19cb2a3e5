// Copies an app's assets and data from the service to this device.
import { isPlainRecord } from '#base/records.ts';
import { getActiveAssetByName, writeAsset } from '#modules/apps/assets/service.ts';
import { collectionIdsOf } from '#modules/apps/collections/registry.ts';
import { runAppTask } from '#platform/operations/app-data/run-app-task.ts';
import type { CloudCalls, OwnDraft } from '../cloud/endpoints.ts';
import type { AppStore } from './app-store.ts';

interface SyncServices {
  readonly apps: Pick<AppStore, 'tenantId'>;
  readonly cloud: Pick<CloudCalls, 'fetchAppAsset' | 'appData' | 'me'>;
}

/** Copies the assets that are missing locally and returns their number. A local asset is never refreshed. */
export async function syncAssetsFromCloud(
  { apps: { tenantId }, cloud }: SyncServices,
  appId: string,
  assets: OwnDraft['assets'],
): Promise<number> {
  const scope = 'app-asset';
  let written = 0;
  for (const { name, mimeType } of assets) {
    if (await getActiveAssetByName(appId, scope, name)) continue;
    const asset = await cloud.fetchAppAsset(appId, name);
    // A gateway's page in place of a picture would be stored for good.
    if (!asset || (asset.mimeType === 'text/html' && !(mimeType ?? 'text/html').startsWith('text/html'))) continue;
    await writeAsset({ tenantId, appId, scope, name, bytes: asset.bytes, mimeType: mimeType ?? asset.mimeType });
    written++;
  }
  return written;
}

/** Copies every collection that the service has for the app and returns the number of rows written. */
export async function syncCollectionsFromCloud(
  { apps: { tenantId }, cloud }: SyncServices,
  appId: string,
): Promise<number> {
  const [data, account] = await Promise.all([cloud.appData(appId), cloud.me()]);
  const scope = { appId, collectionIds: await collectionIdsOf(appId) };
  const copies = Object.fromEntries(Object.entries(data).map(([name, rows]) => [name, rows.filter(isPlainRecord)]));
  return runAppTask(scope, 'replaceCopiedRows', { tenantId, appId }, copies, account?.id);
}
