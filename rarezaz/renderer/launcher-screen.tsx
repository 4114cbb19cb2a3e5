import { useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { HostInfo } from '../shared/api.ts';
import type { CloudStatus } from '../shared/cloud.ts';
import type { InstalledApp } from '../shared/installed-app.ts';
import { invokeHost, onHostEvent } from '../shared/invoke-host.ts';
import { PRODUCT_NAME } from '../shared/product.ts';
import type { SetRoute } from './use-hash-route.ts';

export interface LauncherScreenProps {
  readonly host: HostInfo;
  readonly cloud: CloudStatus;
  readonly setCloud: (status: CloudStatus) => void;
  readonly pendingInstall: string | undefined;
  readonly setRoute: SetRoute;
}

/** The host's home: the installed apps. */
export function LauncherScreen({ host }: LauncherScreenProps): React.ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const apps = useInstalledApps();
  const [failure, setFailure] = useState<string>();
  const open = (appId: string) =>
    invokeHost('apps.openWindow', { appId }).then(
      () => setFailure(undefined),
      (error: Error) => setFailure(error.message),
    );

  return (
    <>
      <header className="flex items-baseline gap-2 border-current/10 border-b px-6 py-4">
        <h1 className="font-semibold text-lg">{PRODUCT_NAME}</h1>
        <span className="text-sm opacity-60">{host.hostVersion}</span>
      </header>
      <main className="flex-1 overflow-auto p-6">
        {failure && <p role="alert">{failure}</p>}
        {apps?.length === 0 && <p className="opacity-60">{t('empty')}</p>}
        <ul>
          {apps?.map(({ id, name, description }) => (
            <li key={id} className="flex items-center gap-4 border-current/10 border-b py-3">
              <div className="flex-1">
                <div className="font-medium">{name}</div>
                {description && <div className="text-sm opacity-60">{description}</div>}
              </div>
              <button
                type="button"
                className="rounded-md border border-current/20 px-3 py-1"
                aria-label={`${t('open')} ${name}`}
                onClick={() => void open(id)}
              >
                {t('open')}
              </button>
            </li>
          ))}
        </ul>
      </main>
    </>
  );
}

/** Undefined until the host has answered. */
function useInstalledApps(): readonly InstalledApp[] | undefined {
  const [apps, setApps] = useState<readonly InstalledApp[]>();
  useEffect(() => {
    const read = () => void invokeHost('apps.list').then(setApps, error => console.error('[kivo]', error));
    read();
    return onHostEvent('apps:changed', read);
  }, []);
  return apps;
}
