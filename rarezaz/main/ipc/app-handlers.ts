/*
 * Maps the app and update channels to calls on the host's services. Installs from a package, a
 * spec or the cloud are handed as pending promises to `finishInstall`, while removal, reconciling
 * and launcher changes go through `changingApps`, which tells the windows to reload their list.
 * Which page may call a channel is decided earlier, by the rules in channel-access.ts, so the
 * handlers don't check it again.
 */
import { installFromCloud, installPackage } from '../apps/installer.ts';
import { reconcileInstalledApps, toAvailableUpdate } from '../apps/reconcile.ts';
import type { HostContext } from '../context.ts';
import { finishInstall } from '../run-install.ts';
import { done, type HandlersOf } from './handlers.ts';

/** Installing, opening, updating and removing apps. */
export function appHandlers(context: HostContext): HandlersOf<'apps' | 'updates'> {
  const { access, apps, sessions, cloud, windows, launchers, telemetry, broadcast } = context;

  /** Broadcasts "apps:changed" after work that may have changed the app list. */
  async function changingApps<Reply>(work: Promise<Reply>): Promise<Reply> {
    // If the work rejects, the error goes to the caller and nothing is broadcast.
    const reply = await work;
    broadcast('apps:changed');
    return reply;
  }

  return {
    'apps.list': () => apps.list(),
    'apps.open': async ({ appId, sessionId }, sender) => {
      access.show(sender, appId, 'app');
      // The session is opened only after this wait; if it rejects, the open fails as well.
      await windows.untilSaved(sender);
      return sessions.open(appId, sessionId);
    },
    'apps.installPackage': ({ path }) => finishInstall(context, installPackage(context, path), 'package'),
    'apps.installSpec': ({ spec, source = 'local' }) => finishInstall(context, apps.installSpec({ spec, source })),
    'apps.remove': ({ appId }) => changingApps(apps.remove(appId).then(() => done)),
    'apps.installFromCloud': ({ appId, version }) =>
      finishInstall(context, installFromCloud(context, appId, version), 'cloud'),
    'apps.reconcile': () => changingApps(reconcileInstalledApps(apps, cloud).then(() => apps.list())),
    'apps.openWindow': async ({ appId, sessionId, unlessOld = false }) => {
      // A null `windowId` tells the caller that this call opened no window. Without `unlessOld`
      // the check is skipped.
      if (unlessOld && windows.reusesOldWindow(appId)) return { ...done, windowId: null };
      const { id: windowId } = await windows.open(appId, sessionId);
      return { ...done, windowId };
    },
    'apps.running': () => windows.runningAppIds(),
    'apps.createLauncher': async ({ appId }) => {
      // A failed create rejects here, so it is neither broadcast nor tracked.
      const { path } = await changingApps(launchers.create(appId));
      telemetry.track('Launcher.created');
      return { ...done, path };
    },
    'apps.removeLauncher': ({ appId }) => changingApps(launchers.remove(appId).then(() => done)),

    'updates.check': async () => {
      // The update check gets only the ids and versions of installed apps.
      const installed = (await apps.list()).map(({ id: appId, versionId }) => ({ appId, versionId }));
      const { updates } = await cloud.checkUpdates(installed);
      return {
        checkedAt: new Date().toISOString(),
        apps: updates.map(update => {
          // The offered version is renamed so that the reply can't be confused with the installed
          // `versionId` sent above.
          const { versionId: latestVersionId, minHostVersion, compatible } = toAvailableUpdate(update);
          return { appId: update.appId, latestVersionId, minHostVersion, compatible };
        }),
      };
    },
  };
}
