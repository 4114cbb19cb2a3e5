import { useEffect, useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { useDialogs } from '#platform/ui-kit/controls/dialogs.tsx';
import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, onHostEvent } from '#rarezaz/shared/invoke-host.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { appRoute, builderRoute } from '../routing/routes.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';
import { type LauncherRow, type PlatformKey, versionToInstall } from './launcher-rows.ts';

/** None of them throws: a failure is shown in the error banner. */
export interface LauncherActions {
  run(row: LauncherRow, sessionId?: string): void;
  build(appId: string): void;
  /** Also reinstalls and updates. */
  install(row: LauncherRow): void;
  installFromLink(appId: string): void;
  installPackage(): void;
  openExternal(url: string): void;
  addLauncher(row: LauncherRow): void;
  removeLauncher(row: LauncherRow): void;
  remove(row: LauncherRow): void;
}

/** A link's app id is untrusted text, and must not be able to bury the warning around it. */
const MAX_SHOWN_ID_LENGTH = 48;

const installError = (result: InstallResult): string | null =>
  result.ok || result.reason === 'cancelled' ? null : result.message;

/** The launchpad's actions, which keep their identity, and the banners and busy state that report on them. */
export function useLauncherActions(platformKey: PlatformKey, setRoute: SetRoute) {
  const t = useTranslations('rarezaz.launcher');
  const { confirm } = useDialogs();
  const [error, setError] = useState<string | null>(null);
  const [info, setInfo] = useState<string | null>(null);
  const [busyId, setBusyId] = useState<string | null>(null);

  useEffect(() => onHostEvent('host:install-result', result => setError(installError(result))), []);

  const actions = useMemo<LauncherActions>(() => {
    const reporting =
      <Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) =>
      (...args: Args) =>
        void action(...args).catch((failure: Error) => setError(failure.message));

    function whileBusy<T>(appId: string, work: Promise<T>): Promise<T> {
      setBusyId(appId);
      return work.finally(() => setBusyId(null));
    }

    async function installFromCloud(appId: string, version: string): Promise<InstallResult> {
      const result = await whileBusy(appId, invokeHost('apps.installFromCloud', { appId, version }));
      setError(installError(result));
      return result;
    }

    return {
      run: reporting(({ id }, sessionId) => invokeHost('apps.openWindow', { appId: id, sessionId })),
      build: appId => setRoute(builderRoute(appId)),
      install: reporting(row => installFromCloud(row.id, versionToInstall(row))),
      // Any web page can open an install link, so the user is asked first.
      installFromLink: reporting(async appId => {
        const name = appId.replace(/\s+/g, ' ').slice(0, MAX_SHOWN_ID_LENGTH);
        let route = '/';
        try {
          if (!(await confirm(t('installLinkConfirm', { name }), { action: t('install'), isUnrequested: true })))
            return;
          const result = await installFromCloud(appId, 'latest');
          if (result.ok) route = appRoute(result.app.id);
        } finally {
          setRoute(route);
        }
      }),
      installPackage: reporting(async () => setError(installError(await invokeHost('apps.installPackage', {})))),
      openExternal: reporting(url => invokeHost('shell.openExternal', { url })),
      addLauncher: reporting(async ({ id, name }) => {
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
        if (await confirm(t('removeConfirm', { name }), options)) await invokeHost('apps.remove', { appId: id });
      }),
    };
  }, [t, confirm, platformKey, setRoute]);

  return { actions, busyId, error, setError, info, setInfo };
}
