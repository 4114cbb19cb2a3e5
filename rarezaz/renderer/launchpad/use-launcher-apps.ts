import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { CloudStatus, ListedCloudApp } from '#rarezaz/shared/cloud.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { followReply, type SetError } from '../host/follow-reply.ts';
import { useRunningApps } from '../host/running-apps.ts';
import { keepOrder, type LauncherRow, mergeLauncherRows } from './launcher-rows.ts';

export interface LauncherApps {
  readonly rows: readonly LauncherRow[];
  readonly cloudApps: readonly ListedCloudApp[];
  readonly isLoading: boolean;
}

const NONE: readonly never[] = [];
/** Long enough for a slow line. A service that takes the connection but never answers would go unmentioned. */
const CLOUD_TIMEOUT_MS = 15_000;

/** Loads the installed, cloud and running apps, and keeps them current. `setError` must be stable. */
export function useLauncherApps(cloud: CloudStatus, setError: SetError): LauncherApps {
  const t = useTranslations('rarezaz');
  const untitled = t('launcher.untitled');
  const [installed, setInstalled] = useState<readonly InstalledApp[]>();
  const [cloudApps, setCloudApps] = useState<readonly ListedCloudApp[]>();
  const running = useRunningApps();

  useEffect(
    () => followReply(['apps:changed'], () => invokeHost('apps.list'), setInstalled, NONE, setError),
    [setError],
  );
  // Depends on the whole status: a new token can switch accounts while `loggedIn` stays true.
  useEffect(() => {
    setCloudApps(undefined);
    if (!cloud.loggedIn) return undefined;
    const listCloudApps = (fail: (error: Error) => void) => {
      const timer = setTimeout(() => fail(new Error(t('serviceUnreachable'))), CLOUD_TIMEOUT_MS);
      return invokeHost('cloud.apps.list').finally(() => clearTimeout(timer));
    };
    return followReply(['apps:changed'], listCloudApps, setCloudApps, NONE, setError);
  }, [cloud, setError, t]);

  const isLoading = !installed || (cloud.loggedIn && !cloudApps);
  const shown = useRef<readonly LauncherRow[]>(NONE);
  const rows = useMemo(() => {
    const merged = mergeLauncherRows(installed ?? NONE, cloudApps ?? NONE, new Set(running), untitled);
    const rows = keepOrder(merged, shown.current);
    // Until the service has answered, most rows may be missing.
    shown.current = isLoading || cloudApps === NONE ? NONE : rows;
    return rows;
  }, [installed, cloudApps, running, untitled, isLoading]);
  return { rows, cloudApps: cloudApps ?? NONE, isLoading };
}
