import { useEffect, useState } from 'react';
import { invokeHost, onHostEvent, tellHost } from '#rarezaz/shared/invoke-host.ts';
import { DOWNLOAD_PAGE_URL } from '#rarezaz/shared/product.ts';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';

/** How far the host is with its own update; null until it has said so. */
export function useUpdaterState(): UpdateState | null {
  const [state, setState] = useState<UpdateState | null>(null);
  useEffect(() => {
    // An event that comes before the first answer is newer than that.
    const unsubscribe = onHostEvent('host:update-state', setState);
    invokeHost('updater.state').then(
      first => setState(current => current ?? first),
      () => {},
    );
    return unsubscribe;
  }, []);
  return state;
}

export const installUpdate = (): void => tellHost('updater.install');
export const openDownloadPage = (): void => tellHost('shell.openExternal', { url: DOWNLOAD_PAGE_URL });
