import type { UiLocale } from '#i18n/locales.ts';
import type { DesktopShell } from '../shell/desktop-shell.ts';
import type { AppSessions } from './apps/app-sessions.ts';
import type { AppStore } from './apps/app-store.ts';
import type { CloudClient } from './cloud/cloud.ts';
import type { RarezazIntegration } from './integration/integration.ts';
import type { Launchers } from './integration/launcher.ts';
import type { NativeRarezazHost } from './runtime/rarezaz-host.ts';
import type { RarezazRuntime } from './runtime/rarezaz-runtime.ts';
import type { RuntimeApi } from './runtime/runtime-api.ts';
import type { StreamHub } from './streams/stream-hub.ts';
import type { Telemetry } from './telemetry/telemetry.ts';
import type { HostUpdater } from './updates/updater.ts';
import type { AppWindows } from './windows/app-windows.ts';
import type { Launchpad } from './windows/launchpad.ts';
import type { PageAccess } from './windows/page-access.ts';
import type { Broadcast } from './windows/page-events.ts';

/** The host's services. Created once at startup and passed to IPC handlers and menus. */
export interface HostContext {
  readonly shell: DesktopShell;
  readonly runtime: RarezazRuntime;
  readonly apps: AppStore;
  readonly sessions: AppSessions;
  readonly runtimeApi: RuntimeApi;
  readonly streams: StreamHub;
  readonly cloud: CloudClient;
  readonly access: PageAccess;
  readonly windows: AppWindows;
  readonly launchpad: Launchpad;
  readonly integration: RarezazIntegration;
  readonly rarezazHost: NativeRarezazHost;
  readonly launchers: Launchers;
  readonly updater: HostUpdater;
  readonly telemetry: Telemetry;
  /** The locale of the host's own UI. */
  readonly locale: UiLocale;
  readonly broadcast: Broadcast;
}
