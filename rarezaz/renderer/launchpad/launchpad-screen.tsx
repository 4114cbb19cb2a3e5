import { useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { EmptyText, SectionHeader, ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';
import { TitleBar } from '#platform/ui-kit/controls/title-bar.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import { LogoMark } from '#platform/ui-kit/icons/logo-mark.tsx';
import type { HostInfo } from '#rarezaz/shared/api.ts';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, onHostEvent } from '#rarezaz/shared/invoke-host.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';

export interface LauncherScreenProps {
  readonly host: HostInfo;
  readonly cloud: CloudStatus;
  readonly setCloud: (status: CloudStatus) => void;
  readonly pendingInstall: string | undefined;
  readonly setRoute: SetRoute;
}

/** The home screen: lists the installed apps. */
export function LauncherScreen({ host }: LauncherScreenProps): React.ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const apps = useInstalledApps();
  const [failure, setFailure] = useState<string>();
  // Reports a failed install of a package file opened from the desktop.
  useEffect(() => onHostEvent('host:install-result', ({ message }) => setFailure(message)), []);
  const open = (appId: string) =>
    invokeHost('apps.openWindow', { appId }).then(
      () => setFailure(undefined),
      (error: Error) => setFailure(error.message),
    );

  return (
    <div className="host-chrome flex min-h-0 flex-1 flex-col">
      <TitleBar>
        <LogoMark className="size-5" />
        <h1 className="font-semibold text-[13px]">{PRODUCT_NAME}</h1>
        <span className="text-[12px] text-shell-muted">{host.hostVersion}</span>
      </TitleBar>
      <main className="flex min-h-0 flex-1 flex-col overflow-auto">
        {failure && <ShellBanner className="mx-6 mt-6">{failure}</ShellBanner>}
        {apps?.length === 0 && <EmptyText>{t('empty')}</EmptyText>}
        {apps && apps.length > 0 && (
          <section className="mx-auto w-full max-w-3xl p-6">
            <SectionHeader title={t('yourApps')} count={apps.length} />
            <ul className="mt-3 divide-y rounded-2xl border bg-shell-surface">
              {apps.map(app => (
                <AppRow key={app.id} app={app} onOpen={open} />
              ))}
            </ul>
          </section>
        )}
      </main>
    </div>
  );
}

function AppRow({ app, onOpen }: { readonly app: InstalledApp; readonly onOpen: (appId: string) => void }) {
  const t = useTranslations('rarezaz.launcher');
  const { id, name, description } = app;
  return (
    <li className="flex items-center gap-3 px-4 py-3">
      <AppIcon name={name} />
      <div className="min-w-0 flex-1">
        <div className="truncate font-semibold text-[13px]">{name}</div>
        {description && <div className="truncate text-[12px] text-shell-muted">{description}</div>}
      </div>
      <ShellButton aria-label={`${t('open')} ${name}`} onClick={() => onOpen(id)}>
        {t('open')}
      </ShellButton>
    </li>
  );
}

/** Undefined while loading. */
function useInstalledApps(): readonly InstalledApp[] | undefined {
  const [apps, setApps] = useState<readonly InstalledApp[]>();
  useEffect(() => {
    const read = () => void invokeHost('apps.list').then(setApps, error => console.error('[kivo]', error));
    read();
    return onHostEvent('apps:changed', read);
  }, []);
  return apps;
}
