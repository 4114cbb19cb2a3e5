import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { EmptyText, ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';
import { BackTitleBar } from '#platform/ui-kit/controls/title-bar.tsx';
import { appRoute } from '../routing/routes.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';
import { UpgradeBanner } from '../updater/upgrade-banner.tsx';
import { type LoadedApp, useLoadedApp } from './loaded-app.ts';
import { RunningApp } from './running-app.tsx';

export interface AppRunViewProps {
  readonly appId: string;
  /** Undefined lets the host pick the session. */
  readonly sessionId: string | undefined;
  /** True in an app's own window, which has no host title bar. */
  readonly isStandalone: boolean;
  readonly onBack: () => void;
  readonly setRoute: SetRoute;
}

/** Runs one session of an installed app. */
export function AppRunView({ appId, sessionId, isStandalone, onBack, setRoute }: AppRunViewProps): ReactNode {
  const t = useTranslations('rarezaz.run');
  const [app, reload] = useLoadedApp(appId, sessionId);
  const openSession = (id?: string) => {
    const route = appRoute(appId, id);
    // The route doesn't change when the open session was deleted and the host should pick another, so reload.
    if (route === appRoute(appId, sessionId)) reload();
    else setRoute(route);
  };
  if (app.kind === 'ready') {
    const actions = { onBack, reload, openSession };
    return <RunningApp key={app.opened.session.id} app={app} isStandalone={isStandalone} {...actions} />;
  }
  return (
    <div className="host-chrome flex min-h-0 flex-1 flex-col">
      {!isStandalone && <BackTitleBar label={t('back')} onBack={onBack} />}
      <NotRunning app={app} />
    </div>
  );
}

function NotRunning({ app }: { readonly app: Exclude<LoadedApp, { kind: 'ready' }> }): ReactNode {
  const t = useTranslations('rarezaz.run');
  if (app.kind === 'loading') {
    return (
      <EmptyText>
        <span className="appear-late">{t('loading')}</span>
      </EmptyText>
    );
  }
  if (app.kind === 'failed') return <ShellBanner className="m-6">{app.message}</ShellBanner>;
  return <UpgradeBanner degradedCount={0} upgradeRequired minHostVersion={app.minHostVersion} />;
}
