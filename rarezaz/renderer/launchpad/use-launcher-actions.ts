/*
 * Turns clicks on the launchpad into host calls and route changes, and keeps the outcome as state
 * for the banners. Three helpers divide the work: `reporting` sends a rejection to the error
 * state, `whileBusy` marks an app while its promise is pending, and `reportInstall` turns an
 * install into a result or a cleared notice. The actions return nothing, so callers learn the
 * outcome from the returned state or through `setInstallResult`.
 */
import { useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { useDialogs } from '#platform/ui-kit/controls/dialogs.tsx';
import { type InstallResult, installError } from '#rarezaz/shared/installed-app.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { builderRoute } from '../routing/routes.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';
import { type LauncherRow, type PlatformKey, versionToInstall } from './launcher-rows.ts';

/** None of them throws: a failure is shown in the error banner. */
export interface LauncherActions {
  run(row: LauncherRow, sessionId?: string): void;
  build(appId: string): void;
  /** Also reinstalls and updates. */
  install(row: LauncherRow): void;
  installPackage(): void;
  openExternal(url: string): void;
  addLauncher(row: LauncherRow): void;
  removeLauncher(row: LauncherRow): void;
  remove(row: LauncherRow): void;
}

/** The launchpad's actions, which keep their identity, and the banners and busy state that report on them. */
export function useLauncherActions(
  platformKey: PlatformKey,
  setRoute: SetRoute,
  setInstallResult: (result: InstallResult | null) => void,
) {
  const t = useTranslations('rarezaz.launcher');
  const { confirm } = useDialogs();
  const [error, setError] = useState<string | null>(null);
  const [info, setInfo] = useState<string | null>(null);
  // Set only through `whileBusy`, for installs from a row and for adding a launcher. Installing a
  // package has no row to mark, so it leaves this alone.
  const [busyId, setBusyId] = useState<string | null>(null);

  // The object is rebuilt when a dependency changes, so `setRoute` and `setInstallResult` must be
  // stable: an inline arrow function would give new actions on each render. The state setters are
  // left out because React keeps them stable.
  const actions = useMemo<LauncherActions>(() => {
    const reporting =
      <Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) =>
      (...args: Args) =>
        void action(...args).catch((failure: Error) => setError(failure.message));

    // Takes a promise that is already running. `finally` clears the mark after a failure too, but
    // passes the rejection on, so the caller still has to handle it.
    function whileBusy<T>(appId: string, work: Promise<T>): Promise<T> {
      setBusyId(appId);
      return work.finally(() => setBusyId(null));
    }

    async function reportInstall(install: Promise<InstallResult>): Promise<void> {
      // A rejection becomes an ordinary result here, so the lines below run for failures as well.
      const result = await install.catch(installError);
      // The list shows that an install has worked, but not that a window keeps the old version.
      const needsNotice = result.ok ? result.hasOldWindow : result.reason !== 'cancelled';
      // Null also removes the notice of an earlier install: a success with no old window, or a
      // cancelled install, clears it.
      setInstallResult(needsNotice ? result : null);
      setError(null);
    }

    return {
      run: reporting(({ id }, sessionId) => invokeHost('apps.openWindow', { appId: id, sessionId })),
      build: appId => setRoute(builderRoute(appId)),
      install(row) {
        const request = { appId: row.id, version: versionToInstall(row) };
        void reportInstall(whileBusy(row.id, invokeHost('apps.installFromCloud', request)));
      },
      installPackage: () => void reportInstall(invokeHost('apps.installPackage', {})),
      openExternal: reporting(url => invokeHost('shell.openExternal', { url })),
      addLauncher: reporting(async ({ id, name }) => {
        // Awaited before the banners change: if it rejects, `reporting` sets the error and the
        // success text is never set.
        await whileBusy(id, invokeHost('apps.createLauncher', { appId: id }));
        setError(null);
        setInfo(t(`launcherStub.added.${platformKey}`, { name, product: PRODUCT_NAME }));
      }),
      removeLauncher: reporting(async ({ id, name }) => {
        await invokeHost('apps.removeLauncher', { appId: id });
        setInfo(t('launcherStub.removed', { name }));
      }),
      remove: reporting(async ({ id, name }) => {
        const options = { action: t('remove'), isDangerous: true };
        // Declining ends the action without a host call or a message.
        if (await confirm(t('removeConfirm', { name }), options)) await invokeHost('apps.remove', { appId: id });
      }),
    };
  }, [t, confirm, platformKey, setRoute, setInstallResult]);

  return { actions, busyId, error, setError, info, setInfo };
}
