import type { InstalledApp, InstallResult } from '#rarezaz/shared/installed-app.ts';
import { installPackage } from './apps/installer.ts';
import type { HostContext } from './context.ts';
import { untilListening } from './windows/page-events.ts';

/**
 * Installs a package for a request that has no page to reply to: an opened file, or the menu, which passes no path and
 * so shows the file dialog. Failures appear in the launchpad. Resolves with the app if it was installed.
 */
export async function installPackageFile(context: HostContext, path?: string): Promise<InstalledApp | undefined> {
  const { launchpad, telemetry, broadcast } = context;
  const result = await installPackage(context, path).catch(
    (error: Error): InstallResult => ({ ok: false, reason: 'error', message: error.message }),
  );
  telemetry.install('package', result);
  if (result.ok) {
    broadcast('apps:changed');
    return result.app;
  }
  if (result.reason !== 'cancelled') {
    await untilListening(launchpad.open().page);
    broadcast('host:install-result', result);
  }
  return undefined;
}
