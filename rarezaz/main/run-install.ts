import { type InstalledApp, type InstallResult, installError } from '#rarezaz/shared/installed-app.ts';
import type { HostContext } from './context.ts';
import { failure } from './errors.ts';
import { makeT } from './i18n.ts';
import { untilListening } from './windows/page-events.ts';

/** Tells the pages and the analytics how an install ended. An install of a bare document has no `source`. */
export async function finishInstall(
  { windows, telemetry, broadcast }: HostContext,
  install: Promise<InstallResult>,
  source?: 'package' | 'cloud',
): Promise<InstallResult> {
  const result = await install;
  if (source) telemetry.install(source, result);
  if (!result.ok) return result;
  broadcast('apps:changed');
  return { ...result, hasOldWindow: windows.hasOldWindow(result.app.id) };
}

/**
 * Follows an install that no page has asked for, and so none can report: of an opened file, of a link or from the menu.
 * The launchpad shows how it ended, without leaving its current screen, unless `open` can open the app of a file.
 */
export async function runInstall(
  context: HostContext,
  source: 'package' | 'cloud',
  install: Promise<InstallResult>,
  open?: (app: InstalledApp) => void,
): Promise<void> {
  const { launchpad, broadcast, locale } = context;
  const reported = install.catch(error => installError(failure(error, makeT(locale))));
  const result = await finishInstall(context, reported, source);
  if (!result.ok && result.reason === 'cancelled') return;
  const app = result.ok && !result.hasOldWindow ? result.app : undefined;
  if (app && open && source === 'package') return open(app);
  await untilListening(launchpad.open().page);
  broadcast('host:install-result', result);
  // A web app runs in the browser, where its user has followed the link.
  if (app?.target === 'rarezaz') open?.(app);
}
