import { withTimeout } from '#base/with-timeout.ts';
import { DiskReserve } from '#infra/storage/disk-reserve.ts';
import type { DesktopShell, SchemeHandler } from '#rarezaz/shell/desktop-shell.ts';
import { warnOnFailure } from '../background.ts';
import { type CloudAddress, openCloudClient } from '../cloud/cloud.ts';
import { installNetFetch } from '../cloud/net-fetch.ts';
import type { HostContext } from '../context.ts';
import { dataFolder } from '../data-folder.ts';
import { openOrStartAnew } from '../runtime/lost-data.ts';
import { bootRarezazRuntime } from '../runtime/rarezaz-runtime.ts';
import { assetHandler } from '../windows/asset-protocol.ts';
import { downloadsTo } from '../windows/downloads.ts';
import { PageAccess } from '../windows/page-access.ts';
import { linkRule } from '../windows/windows.ts';
import { createContext } from './create-context.ts';
import { inFolder } from './failed-start.ts';

export interface Services {
  readonly context: HostContext;
  readonly assets: SchemeHandler;
}

/** Spares the first window a moment of looking signed out. With a slower keyring it opens anyway and signs in later. */
const TOKEN_WAIT_MS = 500;

/** Opens the local data and creates the services, in parallel with the shell's startup. */
export async function openServices(shell: DesktopShell, address?: CloudAddress): Promise<Services> {
  installNetFetch(shell);
  const cloud = openCloudClient(shell, address?.baseUrl, address?.token);
  const tokenLoaded = withTimeout(TOKEN_WAIT_MS, cloud.tokenLoaded, undefined);
  const access = new PageAccess();
  const assets = assetHandler(access, async (appId, fileId) => {
    const file = await cloud.fetchAppFile(appId, fileId);
    return file && { ...file, name: fileId };
  });
  const rule = linkRule(shell, downloadsTo(shell, assets));
  const folder = dataFolder(shell);
  new DiskReserve(folder).shrinkIfDiskIsFull();
  const context = await inFolder(folder, async () => {
    const runtime = await openOrStartAnew(shell, folder, () => bootRarezazRuntime(shell, cloud));
    return createContext(shell, cloud, runtime, access, rule);
  });
  const records = warnOnFailure('[apps] could not check the install records:', () => context.apps.restoreLostRecords());
  await Promise.all([shell.whenReady(), tokenLoaded, records]);
  return { context, assets };
}
