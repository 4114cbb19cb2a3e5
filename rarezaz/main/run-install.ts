import { type InstalledApp, type InstallResult, installError } from '#rarezaz/shared/installed-app.ts';
import type { HostContext } from './context.ts';
import { failure } from './errors.ts';
import { makeT } from './i18n.ts';
import { untilListening } from './windows/page-events.ts';

/**
 * Follows an install that no page has asked for, and so none can report: of an opened file, of a link or from the menu.
 * The launchpad shows how it ended, without leaving its current screen, unless `open` opens the installed app.
 */
export async function runInstall(
  { launchpad, telemetry, broadcast, locale }: HostContext,
  source: 'package' | 'cloud',
  install: Promise<InstallResult>,
  open?: (app: InstalledApp) => void,
): Promise<void> {
  const result = await install.catch(error => installError(failure(error, makeT(locale))));
  telemetry.install(source, result);
  if (result.ok) broadcast('apps:changed');
  else if (result.reason === 'cancelled') return;
  if (result.ok && open) return open(result.app);
  await untilListening(launchpad.open().page);
  broadcast('host:install-result', result);
}
