import { useEffect, useState } from 'react';
import { invokeHost, logFailure, onHostEvent, tellHost } from '#rarezaz/shared/invoke-host.ts';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';

/** The state of the host's self-update; null until known. */
export function useUpdaterState(): UpdateState | null {
  const [state, setState] = useState<UpdateState | null>(null);
  useEffect(() => {
    // An event that arrives before the initial reply is newer, so it wins.
    const unsubscribe = onHostEvent('host:update-state', setState);
    invokeHost('updater.state').then(first => setState(current => current ?? first), logFailure('updater.state'));
    return unsubscribe;
  }, []);
  return state;
}

export const installUpdate = (): void => tellHost('updater.install');
export const openUpdaterWindow = (): void => tellHost('updater.openWindow');

export function openDownloadPage(): void {
  invokeHost('host.info').then(
    ({ downloadPageUrl }) => tellHost('shell.openExternal', { url: downloadPageUrl }),
    logFailure('host.info'),
  );
}
