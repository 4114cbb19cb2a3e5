import type { UiLocale } from '#i18n/locales.ts';
import type { Viewer } from '#modules/apps/viewer.ts';
import type { AppRarezaz } from '#platform/dsl/rarezaz.ts';
import type { SpecRequirements } from '#platform/dsl/requirements.ts';
import type { InvokeOutcome, RunOperationReply, SessionState, StoredFile } from '#platform/runtime/transport.ts';
import type { BuilderAnswer, FileUpload, HostEvent, HostEvents, NewCloudApp, RunOperationCall } from '../shared/api.ts';
import type { BuilderSession, BuilderTurnState, PreviewSpecResult, TokenStats } from '../shared/builder.ts';
import type { CloudApp, CloudStatus, CloudUser, TierAccess } from '../shared/cloud.ts';
import type {
  AppAuthor,
  AppSource,
  AppTarget,
  AvailableUpdate,
  InstalledApp,
  InstallResult,
  OpenedApp,
  SessionSummary,
} from '../shared/installed-app.ts';
import type { RarezazIntegrationModel } from '../shared/integration-model.ts';
import type { StreamRequest } from '../shared/stream-relay.ts';
import type { UpdateState } from '../shared/update-state.ts';
import type { Bounds, DesktopShell, Events, ShellPage, ShellWindow } from '../shell/desktop-shell.ts';

/** The host's services. Start-up makes them once; handlers, menus and the services reach each other only through here. */
export interface HostContext {
  readonly shell: DesktopShell;
  readonly runtime: RarezazRuntime;
  readonly apps: AppStore;
  readonly runtimeApi: RuntimeApi;
  readonly streams: StreamHub;
  readonly cloud: CloudClient;
  readonly windows: AppWindows;
  readonly integration: RarezazIntegration;
  readonly rarezazHost: NativeRarezazHost;
  readonly launchers: Launchers;
  readonly updater: HostUpdater;
  readonly telemetry: Telemetry;
  /** The language of the host's own texts. */
  readonly locale: UiLocale;
  readonly broadcast: Broadcast;
}

/** Sends an event to every live window. */
export type Broadcast = <Event extends HostEvent>(
  event: Event,
  ...payload: HostEvents[Event] extends undefined ? [] : [HostEvents[Event]]
) => void;

/** The platform on this device: database, files, and what runs the apps' own operations. */
export interface RarezazRuntime {
  readonly dataDir: string;
  /** The one person of this device, who owns all its apps. */
  readonly viewer: Viewer & { readonly kind: 'user' };
  readonly firstRun: boolean;
  close(): void | Promise<void>;
}

/** The apps installed on this device. */
export interface AppStore {
  readonly tenantId: string;
  installSpec(input: InstallSpecInput): Promise<InstallResult>;
  list(): Promise<InstalledApp[]>;
  get(appId: string): Promise<InstalledApp | null>;
  /** Deletes the app with all its data. */
  remove(appId: string): Promise<void>;
  /** Undefined when the app is not installed, null when it came as a bare document. */
  installedVersion(appId: string): string | null | undefined;
  rarezazMeta(appId: string): Promise<RarezazAppMeta | null>;
  setRevoked(appId: string, revoked: boolean): void;
  setUpdateAvailable(appId: string, update: AvailableUpdate | null): void;
  windowBounds(appId: string): Bounds | null;
  setWindowBounds(appId: string, bounds: Bounds | null): void;
  setLaunchAtLogin(appId: string, launch: boolean): void;
  launchAtLoginApps(): string[];
  launcher(appId: string): LauncherRecord | null;
  setLauncher(appId: string, launcher: LauncherRecord | null): void;

  open(appId: string, sessionId?: string): Promise<OpenedApp>;
  /** The asked session if it is the app's, else the latest one, made when there is none. */
  resolveSessionId(appId: string, sessionId?: string): Promise<string>;
  listSessions(appId: string): Promise<SessionSummary[]>;
  createSession(appId: string): Promise<SessionSummary>;
  /** The one session behind the Builder's preview of the app. */
  previewSession(appId: string): Promise<{ readonly id: string; readonly initialState: SessionState }>;
  applyPreviewSpec(appId: string, spec: unknown): Promise<PreviewSpecResult>;
}

export interface InstallSpecInput {
  /** Not validated yet. */
  readonly spec: unknown;
  readonly source: AppSource;
  readonly requires?: SpecRequirements | undefined;
  readonly author?: AppAuthor | null | undefined;
  readonly verified?: boolean | undefined;
  readonly provenance?: string | undefined;
  readonly versionId?: string | null | undefined;
  readonly permissions?: readonly string[] | undefined;
  readonly assets?: readonly { readonly name: string; readonly bytes: Uint8Array; readonly mimeType: string }[];
}

/** What windows and launchers read of an app before any page exists. */
export interface RarezazAppMeta {
  readonly target: AppTarget;
  readonly rarezaz: AppRarezaz | undefined;
  readonly sessionMode: 'multi' | 'single' | undefined;
  readonly name: string;
}

/** The file in the desktop's own menus that opens the app. */
export interface LauncherRecord {
  readonly path: string;
  readonly name: string;
}

/** Runs operations, keeps state and takes uploads for the windows. Refuses with a `RouteError`. */
export interface RuntimeApi {
  runOperation(call: RunOperationCall): Promise<RunOperationReply>;
  saveSessionState(sessionId: string, state: SessionState): Promise<void>;
  uploadFile(upload: FileUpload): Promise<StoredFile>;
  /** The newest first. */
  fetchInvokeOutcomes(sessionId: string): Promise<InvokeOutcome[]>;
}

/** Relays streams of the service to the pages that asked for them. */
export interface StreamHub {
  /** The frames go to that page only, and none before this has returned. */
  start(page: ShellPage, request: StreamRequest): { readonly id: string };
  cancel(id: string): void;
  cancelAll(): void;
}

/** The only way to the service. Fails with a `CloudError`. */
export interface CloudClient
  extends Events<{ 'upgrade-required': [{ readonly minHostVersion: string | null }]; 'auth-lost': [] }> {
  readonly baseUrl: string;
  /** The service's page that signs this device in. */
  readonly loginUrl: string;
  status(): CloudStatus;
  setToken(token: string): Promise<CloudStatus>;
  logoutRemote(): Promise<CloudStatus>;
  fetch(path: string, init?: RequestInit): Promise<Response>;

  me(): Promise<CloudUser | null>;
  listOwnApps(): Promise<{ readonly apps: readonly CloudApp[] }>;
  tierAccess(): Promise<TierAccess>;
  createApp(fields: NewCloudApp): Promise<string>;
  checkUpdates(installed: readonly InstalledVersion[]): Promise<{
    readonly updates: readonly {
      readonly appId: string;
      readonly latestVersionId: string;
      readonly requires: SpecRequirements;
    }[];
  }>;
  builderAnswer(answer: BuilderAnswer): Promise<void>;
  builderTurnState(session: { appId: string; sessionId: string }): Promise<BuilderTurnState>;
  builderTokenUsage(session: { appId: string; sessionId: string }): Promise<TokenStats>;
  builderSessions(appId: string): Promise<readonly BuilderSession[]>;
  createBuilderSession(appId: string): Promise<BuilderSession>;
  deleteSessionAnchor(sessionId: string): Promise<void>;
}

export interface InstalledVersion {
  readonly appId: string;
  readonly versionId: string | null;
}

/** The windows in which installed apps run. */
export interface AppWindows {
  open(appId: string, sessionId?: string): Promise<ShellWindow>;
  newSession(appId: string): Promise<void>;
  closeAll(appId: string): void;
  runningAppIds(): string[];
  /** Whether an app's window, rather than the launchpad, shows that page. */
  isAppWindow(pageId: number): boolean;
}

/** What apps have on the desktop around their windows. */
export interface RarezazIntegration {
  attach(window: ShellWindow, appId: string, sessionId: string): void;
  /** Does nothing unless the page is that of one of the app's windows. */
  apply(page: ShellPage, appId: string, model: RarezazIntegrationModel): void;
  restoreHostMenu(): void;
  forget(appId: string): void;
  dispose(): void;
}

/** What apps may do on this device, beyond what the platform's operations check; and the paths the person gave them. */
export interface NativeRarezazHost {
  grant(appId: string, paths: readonly string[]): void;
  revokeAll(appId: string): void;
}

export interface Launchers {
  /** Also rewrites one that is there. */
  create(appId: string): Promise<LauncherRecord>;
  /** Takes the record of an app that is already gone. */
  remove(appId: string, known?: LauncherRecord | null): Promise<void>;
  refresh(appId: string): Promise<void>;
}

export interface HostUpdater {
  readonly state: UpdateState;
  start(): void;
  checkSoon(): void;
  check(manual: boolean): Promise<UpdateState>;
  checkInteractive(): void;
  install(): void;
  moveToApplications(confirmed: boolean): Promise<boolean>;
}

/** Counts how the host is used, without a trace of who uses it. */
export interface Telemetry {
  /** Whether this host counts at all; the person decides by `enabled`. */
  readonly available: boolean;
  readonly enabled: boolean;
  /** The version of the host's previous start, when it was another one. */
  readonly updatedFrom: string | null;
  setEnabled(enabled: boolean): void;
  start(): void;
  track(type: string, parameters?: Readonly<Record<string, string | number>>): void;
  error(id: string, message: string, category?: string): void;
  install(source: 'package' | 'cloud', result: InstallResult): void;
  dispose(): void;
}
