import { PRODUCT_NAME } from '../shared/product.ts';
import type { DesktopShell, SchemeHandler } from '../shell/desktop-shell.ts';
import { assetHandler } from './asset-protocol.ts';
import { openCloudClient } from './cloud.ts';
import type { HostContext } from './context.ts';
import { createContext } from './create-context.ts';
import { downloadsTo } from './downloads.ts';
import { hostLocale, makeT } from './i18n.ts';
import { installNetFetch } from './net-fetch.ts';
import { bootRarezazRuntime, dataFolder } from './runtime.ts';
import { type LinkRule, linkRule } from './windows.ts';

export interface Services {
  readonly context: HostContext;
  readonly assets: SchemeHandler;
  readonly linkRule: LinkRule;
}

/** Opens the data of this device and all services that work on it, while the shell gets ready. */
export async function openServices(shell: DesktopShell, isSmoke: boolean): Promise<Services> {
  installNetFetch(shell);
  const cloud = await openCloudClient(shell);
  const assets = assetHandler(async (appId, fileId) => {
    const file = await cloud.fetchAppFile(appId, fileId);
    return file && { ...file, name: fileId };
  });
  const rule = linkRule(shell, downloadsTo(shell, assets));
  let context: HostContext;
  try {
    context = createContext(shell, cloud, await bootRarezazRuntime(shell, cloud), rule);
  } catch (error) {
    return giveUp(shell, error as Error, isSmoke);
  }
  await shell.whenReady();
  return { context, assets, linkRule: rule };
}

/** Without its data the host is of no use. The person may be able to mend what keeps it closed: a full disk, say. */
async function giveUp(shell: DesktopShell, error: Error, isSmoke: boolean): Promise<never> {
  const t = makeT(hostLocale(shell));
  const message = t('rarezaz.startFailed.title', { product: PRODUCT_NAME });
  const detail = t('rarezaz.startFailed.detail', { path: dataFolder(shell), reason: error.message });
  console.error(`[host] ${message}. ${detail}`);
  if (!isSmoke) {
    const buttons = [t('rarezaz.startFailed.quit')];
    await shell.showMessageBox({ kind: 'warning', message, detail, buttons }).catch(() => {});
  }
  return shell.exit(1);
}
