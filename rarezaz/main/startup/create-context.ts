import { join } from 'node:path';
import { nameSessionIfUnlocked } from '#modules/apps/sessions/session-names.ts';
import { loadSessionForViewer } from '#modules/apps/sessions/session-store.ts';
import { installRarezazHost } from '#platform/operations/platform/rarezaz/rarezaz-host.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { AppSessions } from '../apps/app-sessions.ts';
import { AppStore } from '../apps/app-store.ts';
import { inBackground } from '../background.ts';
import type { CloudClient } from '../cloud/cloud.ts';
import type { HostContext } from '../context.ts';
import { hostLocale, makeT } from '../i18n.ts';
import { RarezazIntegration } from '../integration/integration.ts';
import { Launchers } from '../integration/launcher.ts';
import { watchAccentColor } from '../integration/native-ui.ts';
import { buildAppWindowMenu } from '../menus/app-window-menu.ts';
import { buildAppMenu } from '../menus/menu.ts';
import { NativeRarezazHost } from '../runtime/rarezaz-host.ts';
import type { RarezazRuntime } from '../runtime/rarezaz-runtime.ts';
import { RuntimeApi } from '../runtime/runtime-api.ts';
import { AgentBridge } from '../streams/agent-bridge.ts';
import { StreamHub } from '../streams/stream-hub.ts';
import { Telemetry, trackUpdateState } from '../telemetry/telemetry.ts';
import { UpdateWindow } from '../updates/update-window.ts';
import { HostUpdater } from '../updates/updater.ts';
import { AppWindows } from '../windows/app-windows.ts';
import { Launchpad } from '../windows/launchpad.ts';
import type { PageAccess } from '../windows/page-access.ts';
import { broadcastToAll } from '../windows/page-events.ts';
import type { LinkRule } from '../windows/windows.ts';
import { PROGRAM_FOLDER } from './program-files.ts';

/** Creates the host's services and wires their events. Synchronous. */
export function createContext(
  shell: DesktopShell,
  cloud: CloudClient,
  runtime: RarezazRuntime,
  access: PageAccess,
  linkRule: LinkRule,
): HostContext {
  const locale = hostLocale(shell);
  const apps = new AppStore(runtime, locale);
  const sessions = new AppSessions(runtime, apps, cloud);
  const t = makeT(locale);
  const telemetry = new Telemetry(runtime.dataDir, { shell, locale, isSignedIn: () => cloud.status().loggedIn });
  const rarezazHost = new NativeRarezazHost(shell, {
    programFolder: PROGRAM_FOLDER,
    locale,
    windowsOf: appId => shell.allWindows.filter(({ page, isClosing }) => access.appOf(page) === appId && !isClosing),
  });
  installRarezazHost(rarezazHost);
  const windows = new AppWindows({ shell, apps, sessions, access, linkRule, cloudUrl: cloud.baseUrl });
  const runtimeApi = new RuntimeApi(runtime, cloud);
  const streams = new StreamHub(cloud, createAgentBridge(runtime, apps, runtimeApi, cloud), t);
  const launchers = new Launchers(shell, apps, runtime.dataDir);
  const integration = new RarezazIntegration({
    shell,
    store: apps,
    listSessions: appId => sessions.listSessions(appId),
    hostMenu: () => buildAppMenu(context),
    windowMenu: source => buildAppWindowMenu(context, source),
  });
  const onFocus = () => integration.restoreHostMenu();
  const launchpad = new Launchpad(shell, linkRule, join(runtime.dataDir, 'launchpad.json'), onFocus);
  const broadcast = broadcastToAll(shell);
  const title = t('rarezaz.updater.window.title');
  const updateWindow = new UpdateWindow({ shell, linkRule, title, onFocus });
  const updater = new HostUpdater({
    shell,
    locale,
    window: updateWindow,
    onChange(state) {
      broadcast('host:update-state', state);
      updateWindow.onState(state);
      trackUpdateState(telemetry, state);
    },
  });

  windows.on('changed', () => {
    runtime.runners.setOpenApps(windows.runningAppIds());
    broadcast('windows:changed');
  });
  windows.on('opened', opened => {
    integration.attach(opened);
    telemetry.track('App.windowOpened', { sessions: opened.mode });
  });
  runtime.runners.on('late-calls-ended', appId => broadcast('operations:ended', { appId }));
  runtimeApi.on('session-named', (sessionId, name) => broadcast('session:named', { sessionId, name }));
  watchAccentColor(shell, accentColor => broadcast('host:accent', { accentColor }));
  shell.on('dialog', isOpen => broadcast('host:dialog', { isOpen }));
  apps.on('removed', (appId, launcher, sessionIds) => {
    integration.forget(appId);
    windows.closeAll(appId);
    rarezazHost.revokeAll(appId);
    runtime.runners.closeApp(appId);
    sessions.deleteFromService(sessionIds);
    inBackground('launcher', launchers.remove(appId, launcher));
  });
  apps.on('installed', appId => inBackground('launcher', launchers.refresh(appId)));

  const context: HostContext = {
    shell,
    runtime,
    apps,
    sessions,
    runtimeApi,
    streams,
    cloud,
    access,
    windows,
    launchpad,
    integration,
    rarezazHost,
    launchers,
    updater,
    telemetry,
    locale,
    broadcast,
  };
  return context;
}

/** Connects cloud agents to local sessions and operations. */
function createAgentBridge(
  { viewer }: RarezazRuntime,
  apps: AppStore,
  runtimeApi: RuntimeApi,
  cloud: CloudClient,
): AgentBridge {
  return new AgentBridge({
    sessionKind: async sessionId => (await loadSessionForViewer(viewer, sessionId))?.kind ?? null,
    installedVersion: appId => apps.installedVersion(appId),
    runToolCall: call => runtimeApi.runAgentToolCall(call),
    answer: answer => cloud.answerAgentToolCall(answer),
    async renameLocalSession(sessionId, name) {
      const session = await loadSessionForViewer(viewer, sessionId);
      const stored = session && (await nameSessionIfUnlocked(session.ownerId, sessionId, name, false));
      if (stored !== null) runtimeApi.emit('session-named', sessionId, stored);
      return stored !== null;
    },
    warn: (message, error) => console.warn(message, error),
  });
}
