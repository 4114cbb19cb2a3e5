import { ASSET_PROTOCOL, DEEP_LINK_PROTOCOL, PACKAGE_FILE_TYPE, PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { inBackground } from '../background.ts';
import { dataFolder } from '../data-folder.ts';
import { endFailedStart, inFolder } from './failed-start.ts';
import { LaunchRequests } from './launch-requests.ts';
import type { StartOptions } from './start-host.ts';

/** Runs the host. If one is already running, forwards the command line to it and exits. */
export async function runHost(shell: DesktopShell, options: StartOptions = {}): Promise<void> {
  const hasStarted = await start(shell, options).catch(error => endFailedStart(shell, error, options.isSmoke === true));
  if (hasStarted) return;
  console.log(`${PRODUCT_NAME} is already running.`);
  shell.exit(0);
}

async function start(shell: DesktopShell, options: StartOptions): Promise<boolean> {
  shell.registerScheme(ASSET_PROTOCOL);
  const launchRequests = new LaunchRequests(shell);
  const folder = dataFolder(shell);
  if (!(await inFolder(folder, () => shell.requestSingleInstanceLock(folder)))) return false;
  inBackground('links', shell.registerProtocolClient(DEEP_LINK_PROTOCOL, PACKAGE_FILE_TYPE));
  // Taking the lock started the browser, which is slow. Load the services in the meantime.
  const { startHost } = await import('./start-host.ts');
  await startHost(shell, launchRequests, options);
  return true;
}
