/*
 * Draws the launcher's home screen and owns the state that its parts share: the chosen filter and,
 * through `useLauncherActions`, one error and one info message. `useLauncherApps` supplies the
 * rows; the filter narrows them for the list alone, while the sidebar and the footer get them all.
 * The app loader, the account menu and the composer all report failures through the same
 * `setError`, so they end up in the same banner. Signing in clears that error.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { SectionHeader, ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';
import { StatusDot } from '#platform/ui-kit/controls/status.tsx';
import { TitleBar, TitleBarCaption, TitleBarGroup } from '#platform/ui-kit/controls/title-bar.tsx';
import { LogoMark } from '#platform/ui-kit/icons/logo-mark.tsx';
import type { HostInfo } from '#rarezaz/shared/api.ts';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';
import { UpdaterStatusInline } from '../updater/updater-status-inline.tsx';
import { AccountMenu } from './account-menu.tsx';
import { AppList } from './app-list.tsx';
import { FILTERS, isDesktop, type LauncherFilter, type LauncherRow, toPlatformKey } from './launcher-rows.ts';
import { NewAppComposer } from './new-app-composer.tsx';
import { Sidebar } from './sidebar.tsx';
import { useLauncherActions } from './use-launcher-actions.ts';
import { useLauncherApps } from './use-launcher-apps.ts';

export interface LauncherScreenProps {
  readonly host: HostInfo;
  /**
   * The sign-in state comes from the parent, and a change made in the account menu goes back up
   * through `setCloud`. This screen keeps no copy of its own.
   */
  readonly cloud: CloudStatus;
  readonly setCloud: (status: CloudStatus) => void;
  /** Shows how an install ended, also after the user has left this screen. */
  readonly setInstallResult: (result: InstallResult | null) => void;
  readonly setRoute: SetRoute;
}

/** The home screen: the user's installed and cloud apps in one list, and the prompt for a new app. */
export function LauncherScreen({ host, cloud, setCloud, setInstallResult, setRoute }: LauncherScreenProps): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const platformKey = toPlatformKey(host.platform);
  // This must come before `useLauncherApps`, which needs `setError` to report a failed load in the
  // same banner as a failed action.
  const { actions, busyId, error, setError, info, setInfo } = useLauncherActions(
    platformKey,
    setRoute,
    setInstallResult,
  );
  // `rows` is the whole merged list, before the filter. `cloudApps` goes to the sidebar
  // separately.
  const { rows, cloudApps, isLoading } = useLauncherApps(cloud, setError);
  const [filter, setFilter] = useState<LauncherFilter>('all');
  // The error may be of a failed sign-in, or of an action that needs one.
  useEffect(() => {
    // The effect depends on the boolean and not on the `cloud` object, so a new status that is
    // still signed in leaves a current error on screen. Signing out doesn't clear it either.
    if (cloud.loggedIn) setError(null);
  }, [cloud.loggedIn, setError]);

  // Derived on each render, so a row enters or leaves the filtered list as soon as it changes. An
  // app that stops, for example, drops out of the 'running' filter with no further step.
  const shown = rows.filter(FILTERS[filter]);
  // The order matters: if there are rows but none pass the filter, the filter is the reason,
  // whether or not the user is signed in. Only a list with no rows at all asks about the account.
  // The text is used when `shown` is empty and the first load is over.
  const emptyKey = rows.length > 0 ? 'filterEmpty' : cloud.loggedIn ? 'cloudEmpty' : 'signInHint';
  // Rows that are already there show even while others load; the loading text needs an empty list.
  // The sticky banner box has padding and a background of its own, so `empty:hidden` removes it
  // when there is neither an error nor an info message.
  return (
    <div data-once="" className="host-chrome flex min-h-0 flex-1 flex-col">
      <TitleBar className="pl-[19px]">
        <LogoMark className="size-3.5 shrink-0 text-shell-muted" />
        <TitleBarCaption className="whitespace-nowrap">{PRODUCT_NAME}</TitleBarCaption>
        <TitleBarGroup className="ml-auto min-w-0 gap-3">
          <StatusDot tone={cloud.loggedIn ? 'ok' : 'neutral'} className="whitespace-nowrap">
            {t(cloud.loggedIn ? 'cloudOn' : 'cloudOff')}
          </StatusDot>
          <AccountMenu cloud={cloud} setCloud={setCloud} onError={setError} />
        </TitleBarGroup>
      </TitleBar>
      <div className="flex min-h-0 flex-1">
        <Sidebar rows={rows} cloudApps={cloudApps} filter={filter} onFilter={setFilter} actions={actions} />
        <main className="shell-scroller min-w-0 flex-1">
          <div className="@container mx-auto flex min-h-full max-w-[880px] flex-col px-7 pb-5">
            {/* Sticky, because the failed action may be far down the list. */}
            <div className="sticky top-0 z-20 flex flex-col gap-2 bg-shell-bg pt-4 pb-2 empty:hidden">
              {error !== null && (
                <ShellBanner onDismiss={() => setError(null)} dismissLabel={t('dismiss')}>
                  {error}
                </ShellBanner>
              )}
              {info !== null && (
                <ShellBanner tone="info" onDismiss={() => setInfo(null)} dismissLabel={t('dismiss')}>
                  {info}
                </ShellBanner>
              )}
            </div>
            <h1 className="host-serif mt-9 text-[27px] leading-tight tracking-[-0.01em]">{t('heroTitle')}</h1>
            <p className="mt-1.5 mb-5 text-[13px] text-shell-muted">{t('heroSub')}</p>
            <NewAppComposer cloud={cloud} onCreated={actions.build} onError={setError} />
            <SectionHeader title={t('yourApps')} count={rows.length} className="mt-9 mb-2.5" />
            {shown.length > 0 ? (
              <AppList rows={shown} busyId={busyId} cloud={cloud} platformKey={platformKey} actions={actions} />
            ) : isLoading && rows.length === 0 ? (
              <p className="appear-late py-9 text-center text-[12.5px] text-shell-muted">{t('loading')}</p>
            ) : (
              <p className="rounded-2xl border border-shell-border-strong border-dashed px-6 py-9 text-center text-[12.5px] text-shell-muted">
                {t(emptyKey)}
              </p>
            )}
            <Footer rows={rows} hostVersion={host.hostVersion} />
          </div>
        </main>
      </div>
    </div>
  );
}

/**
 * Sums up the whole list, so its numbers don't change with the filter.
 */
function Footer({
  rows,
  hostVersion,
}: {
  readonly rows: readonly LauncherRow[];
  readonly hostVersion: string;
}): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  // Whatever isn't a desktop app counts as web, so the two numbers always add up to the total: 3
  // rows with 2 desktop apps give 1 web app.
  const desktop = rows.filter(isDesktop).length;
  // `mt-auto` in a column that is at least as high as the screen area pushes the footer to the
  // bottom when the list is short; after a long list it simply follows.
  return (
    <footer className="mt-auto flex flex-wrap items-center gap-x-2 gap-y-1 pt-6 text-[11px] text-shell-muted">
      <StatusDot tone="ok" className="text-[11px] text-shell-muted">
        {t('runtimeOk')}
      </StatusDot>
      <span aria-hidden="true">·</span>
      <span>{t('appsSummary', { count: rows.length, desktop, web: rows.length - desktop })}</span>
      <span aria-hidden="true">·</span>
      <span>{t('clientVersion', { version: hostVersion })}</span>
      <UpdaterStatusInline />
    </footer>
  );
}
