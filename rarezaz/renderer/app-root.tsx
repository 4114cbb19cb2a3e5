import { useEffect, useState } from 'react';
import { lazyModule, useLazyModule } from '#app-renderer/widgets/lazy-module.ts';
import { DialogHost } from '#platform/ui-kit/controls/dialogs.tsx';
import type { HostInfo } from '../shared/api.ts';
import type { InstallResult } from '../shared/installed-app.ts';
import { getRarezazBridge, onHostEvent } from '../shared/invoke-host.ts';
import { hexToHslTriplet } from './appearance/accent-color.ts';
import { usePreferredShellScheme } from './appearance/use-preferred-shell-scheme.ts';
import { invalidateCloudMe } from './host/cloud-me.ts';
import { InstallNotice } from './launchpad/install-notice.tsx';
import { LauncherScreen } from './launchpad/launchpad-screen.tsx';
import { screenFor } from './routing/routes.ts';
import { useHashRoute } from './routing/use-hash-route.ts';
import { UpdateWindowView } from './updater/update-window-view.tsx';
import { UpgradeBanner } from './updater/upgrade-banner.tsx';

// Code-split: the app renderer is most of the bundle, and the launchpad doesn't need it.
const runModule = lazyModule('run screen', () => import('./run/app-run-view.tsx'));
const builderModule = lazyModule('Builder screen', () => import('./builder/builder-view.tsx'));

/** The root component of every window; the route selects the screen. */
export function AppRoot({ host }: { readonly host: HostInfo }): React.ReactNode {
  const [route, setRoute] = useHashRoute();
  const [cloud, setCloud] = useState(host.cloud);
  const [upgrade, setUpgrade] = useState({
    upgradeRequired: host.cloud.upgradeRequired,
    minHostVersion: null as string | null,
  });
  const [installResult, setInstallResult] = useState<InstallResult | null>(null);
  const scheme = usePreferredShellScheme();
  const isStandalone = getRarezazBridge().isStandalone();

  useEffect(() => {
    const { dataset, style } = document.documentElement;
    dataset.kivoPlatform = host.platform;
    dataset.kivoWindow = isStandalone ? 'app' : 'main';
    style.colorScheme = scheme === 'warm-dark' ? 'dark' : 'light';
  }, [host.platform, isStandalone, scheme]);

  useEffect(() => {
    applyAccent(host.accentColor);
    return onHostEvent('host:accent', ({ accentColor }) => applyAccent(accentColor));
  }, [host.accentColor]);

  useEffect(() => onHostEvent('host:navigate', event => setRoute(event.route)), [setRoute]);
  useEffect(() => onHostEvent('host:install-result', setInstallResult), []);
  useEffect(() => onHostEvent('cloud:changed', setCloud), []);
  useEffect(() => onHostEvent('cloud:changed', invalidateCloudMe), []);
  useEffect(
    () =>
      onHostEvent('host:upgrade-required', ({ minHostVersion }) =>
        setUpgrade({ upgradeRequired: true, minHostVersion }),
      ),
    [],
  );

  const isUpdatePanel = new URLSearchParams(location.search).get('panel') === 'update';
  return (
    <div data-shell-scheme={scheme} className="flex h-full flex-col bg-shell-bg text-shell-fg">
      {isUpdatePanel ? (
        <UpdateWindowView host={host} />
      ) : (
        <DialogHost>
          <UpgradeBanner degradedCount={0} {...upgrade} />
          {installResult && !isStandalone && (
            <InstallNotice
              result={installResult}
              setResult={setInstallResult}
              canOpen={screenFor(route).kind === 'launcher'}
            />
          )}
          <RouteScreen {...{ host, cloud, setCloud, setInstallResult, route, setRoute }} />
        </DialogHost>
      )}
    </div>
  );
}

interface RouteScreenProps {
  readonly host: HostInfo;
  readonly cloud: HostInfo['cloud'];
  readonly setCloud: (cloud: HostInfo['cloud']) => void;
  readonly setInstallResult: (result: InstallResult | null) => void;
  readonly route: string;
  readonly setRoute: (route: string) => void;
}

function RouteScreen({ host, cloud, setCloud, setInstallResult, route, setRoute }: RouteScreenProps): React.ReactNode {
  const screen = screenFor(route);
  const RunView = useLazyModule(runModule, screen.kind === 'app')?.AppRunView;
  const BuilderView = useLazyModule(builderModule, screen.kind === 'builder')?.BuilderView;
  const navigation = { onBack: () => setRoute('/'), setRoute };
  switch (screen.kind) {
    case 'app':
      return (
        RunView && (
          <RunView
            key={screen.key}
            appId={screen.appId}
            sessionId={screen.sessionId}
            isStandalone={getRarezazBridge().isStandalone()}
            {...navigation}
          />
        )
      );
    case 'builder':
      return (
        BuilderView && (
          <BuilderView
            key={screen.key}
            appId={screen.appId}
            sessionId={screen.sessionId}
            cloud={cloud}
            setInstallResult={setInstallResult}
            {...navigation}
          />
        )
      );
    case 'launcher':
      return (
        <LauncherScreen
          host={host}
          cloud={cloud}
          setCloud={setCloud}
          setInstallResult={setInstallResult}
          setRoute={setRoute}
        />
      );
  }
}

/** Without a system accent colour, the stylesheet's default applies. */
function applyAccent(color: string | null): void {
  const { style } = document.documentElement;
  const triplet = color && hexToHslTriplet(color);
  if (triplet) style.setProperty('--kivo-system-accent', triplet);
  else style.removeProperty('--kivo-system-accent');
}
