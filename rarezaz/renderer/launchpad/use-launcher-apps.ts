import { useEffect, useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { errorMessage } from '#base/error-message.ts';
import type { HostEvent } from '#rarezaz/shared/api.ts';
import type { CloudStatus, ListedCloudApp } from '#rarezaz/shared/cloud.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, onHostEvent } from '#rarezaz/shared/invoke-host.ts';
import { type LauncherRow, mergeLauncherRows } from './launcher-rows.ts';

export interface LauncherApps {
  readonly rows: readonly LauncherRow[];
  readonly cloudApps: readonly ListedCloudApp[];
  readonly isLoading: boolean;
}

const NONE: readonly never[] = [];
const RETRY_EVENTS = ['focus', 'online'];

/** Loads the installed, cloud and running apps, and keeps them current. `onError` must be stable. */
export function useLauncherApps(cloud: CloudStatus, onError: (message: string) => void): LauncherApps {
  const untitled = useTranslations('rarezaz.launcher')('untitled');
  const [installed, setInstalled] = useState<readonly InstalledApp[]>();
  const [cloudApps, setCloudApps] = useState<readonly ListedCloudApp[]>();
  const [running, setRunning] = useState<readonly string[]>();

  useEffect(() => followList('apps:changed', () => invokeHost('apps.list'), setInstalled, onError), [onError]);
  useEffect(() => followList('windows:changed', () => invokeHost('apps.running'), setRunning), []);
  // Depends on the whole status: a new token can switch accounts while `loggedIn` stays true.
  useEffect(() => {
    setCloudApps(undefined);
    if (!cloud.loggedIn) return undefined;
    return followList('apps:changed', () => invokeHost('cloud.apps.list'), setCloudApps, onError);
  }, [cloud, onError]);

  const rows = useMemo(
    () => mergeLauncherRows(installed ?? NONE, cloudApps ?? NONE, new Set(running), untitled),
    [installed, cloudApps, running, untitled],
  );
  return { rows, cloudApps: cloudApps ?? NONE, isLoading: !installed || (cloud.loggedIn && !cloudApps) };
}

/**
 * Loads a list now and after every `event`, until the returned function is called. Only the newest request's reply
 * counts. A failure keeps the previous list, but ends the loading state; the request is then retried, without
 * reporting further failures, when the window gains the focus or the network comes back.
 */
function followList<Item>(
  event: HostEvent,
  request: () => Promise<readonly Item[]>,
  setList: (update: (previous: readonly Item[] | undefined) => readonly Item[]) => void,
  onError?: (message: string) => void,
): () => void {
  let latest = 0;
  let hasFailed = false;
  async function load(report?: typeof onError): Promise<void> {
    const id = ++latest;
    hasFailed = false;
    try {
      const list = await request();
      if (id === latest) setList(() => list);
    } catch (error) {
      if (id !== latest) return;
      setList(previous => previous ?? NONE);
      hasFailed = true;
      report?.(errorMessage(error));
    }
  }
  void load(onError);
  const unsubscribe = onHostEvent(event, () => load(onError));
  const retry = () => hasFailed && void load();
  for (const type of RETRY_EVENTS) window.addEventListener(type, retry);
  return () => {
    latest++;
    for (const type of RETRY_EVENTS) window.removeEventListener(type, retry);
    unsubscribe();
  };
}
