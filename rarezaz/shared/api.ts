// The IPC contract between the host and its pages: the calls a page can make and the events the host emits.
import type { AgentAnswers } from '#platform/agent/transcript-blocks.ts';
import type { HostCapabilities } from '#platform/dsl/compatibility/compatibility.ts';
import type {
  InvokeOutcome,
  RunOperationReply,
  RunOperationRequest,
  SessionState,
  StoredFile,
} from '#platform/runtime/transport/transport.ts';
import type { BuilderSession, BuilderTurnState, OpenedBuilder, PreviewSpecResult, TokenStats } from './builder.ts';
import type {
  CheckedUpdates,
  CloudProxyRequest,
  CloudProxyResponse,
  CloudStatus,
  CloudUser,
  ListedCloudApp,
  TierAccess,
} from './cloud.ts';
import type { AppSource, AppTarget, InstalledApp, InstallResult, OpenedApp, SessionSummary } from './installed-app.ts';
import type { PopupMenuEntry, RarezazIntegrationModel } from './integration-model.ts';
import type { StreamFrame, StreamRequest } from './stream-relay.ts';
import type { UpdateState } from './update-state.ts';

/** Request and reply types by channel. A failed call rejects with an `IpcErrorEnvelope` in the error's `ipc` field. */
export interface HostCalls {
  'host.info': Call<undefined, HostInfo>;

  /** Most recently updated first. */
  'apps.list': Call<undefined, readonly InstalledApp[]>;
  /** Falls back to the app's latest session if the requested one doesn't exist. */
  'apps.open': Call<{ appId: string; sessionId?: string | undefined }, OpenedApp>;
  /** Without a path, shows a file picker. */
  'apps.installPackage': Call<{ path?: string | undefined }, InstallResult>;
  'apps.installSpec': Call<{ spec: unknown; source?: AppSource | undefined }, InstallResult>;
  /** "latest" installs the published package, any other version the user's own draft. */
  'apps.installFromCloud': Call<{ appId: string; version: string }, InstallResult>;
  /** Deletes all of the app's data as well. */
  'apps.remove': Call<{ appId: string }, Done>;
  /** Compares all installed apps with the service. */
  'apps.reconcile': Call<undefined, readonly InstalledApp[]>;
  /** With `unlessOld`, shows no window that keeps an older document. The reply's `windowId` is then null. */
  'apps.openWindow': Call<
    { appId: string; sessionId?: string | undefined; unlessOld?: boolean | undefined },
    Done & { readonly windowId: number | null }
  >;
  /** Ids of the apps that have a window. */
  'apps.running': Call<undefined, readonly string[]>;
  'apps.createLauncher': Call<{ appId: string }, Done & { readonly path: string }>;
  'apps.removeLauncher': Call<{ appId: string }, Done>;

  'updates.check': Call<undefined, CheckedUpdates>;

  /** Newest first, at most 100. */
  'sessions.list': Call<{ appId: string }, readonly SessionSummary[]>;
  'sessions.create': Call<{ appId: string }, SessionSummary>;
  'sessions.rename': Call<{ sessionId: string; name: string }, Done>;
  'sessions.delete': Call<{ sessionId: string }, Done>;

  'runtime.runOperation': Call<RunOperationCall, HostOperationReply>;
  'runtime.saveSessionState': Call<SavedState, Done>;
  'runtime.uploadFile': Call<FileUpload, StoredFile>;
  'runtime.fetchInvokeOutcomes': Call<{ sessionId: string }, readonly InvokeOutcome[]>;

  /** The frames follow as `stream:frame` events, never before this reply. */
  'stream.start': Call<StreamRequest, { readonly id: string }>;
  'stream.cancel': Call<{ id: string }, Done>;

  'cloud.setToken': Call<{ token: string }, CloudStatus>;
  'cloud.logout': Call<undefined, CloudStatus>;
  'cloud.status': Call<undefined, CloudStatus>;
  /** Opens the service's sign-in page in the browser. The result arrives later as `cloud:changed`. */
  'cloud.login': Call<undefined, { readonly url: string }>;
  'cloud.me': Call<undefined, CloudUser | null>;
  'cloud.apps.list': Call<undefined, readonly ListedCloudApp[]>;
  'cloud.tierAccess': Call<undefined, TierAccess>;
  'cloud.apps.create': Call<NewCloudApp, { readonly appId: string }>;
  'cloud.request': Call<CloudProxyRequest, CloudProxyResponse>;

  'builder.open': Call<{ appId: string; sessionId?: string | undefined }, OpenedBuilder>;
  'builder.previewSpec': Call<{ appId: string; spec: unknown; mayAsk?: boolean | undefined }, PreviewSpecResult>;
  /** Replies with the numbers of rows and assets copied. */
  'builder.syncFromCloud': Call<{ appId: string }, { readonly collections: number; readonly assets: number }>;
  'builder.answer': Call<BuilderAnswer, Done>;
  'builder.turnState': Call<{ appId: string; sessionId: string }, BuilderTurnState>;
  'builder.tokenUsage': Call<{ appId: string; sessionId: string }, TokenStats>;
  'builder.sessions.list': Call<{ appId: string }, readonly BuilderSession[]>;
  'builder.sessions.create': Call<{ appId: string }, BuilderSession>;

  'rarezaz.apply': Call<{ appId: string; model: RarezazIntegrationModel }, Done>;
  /** Grants the app read access to files that the user dropped on it. */
  'rarezaz.grantPaths': Call<{ appId: string; paths: readonly string[] }, Done>;
  /** Replies with the index of the chosen entry, or null if the menu was dismissed. */
  'rarezaz.popupMenu': Call<{ items: readonly PopupMenuEntry[] }, { readonly index: number | null }>;

  /** Only http(s) and mailto URLs. */
  'shell.openExternal': Call<{ url: string }, Done>;

  'updater.state': Call<undefined, UpdateState>;
  /** Replies once the check has settled. */
  'updater.check': Call<undefined, UpdateState>;
  'updater.install': Call<undefined, Done>;
  'updater.openWindow': Call<undefined, Done>;
  /** Asks the user for confirmation, unless `confirmed` is set. */
  'updater.moveToApplications': Call<{ confirmed?: boolean | undefined } | undefined, { readonly ok: boolean }>;
}

/** Payload types by event. Events are not replayed to pages that open or subscribe later. */
export interface HostEvents {
  'apps:changed': undefined;
  /** An app's window opened or closed. */
  'windows:changed': undefined;
  /** By the user, an agent or automatically, possibly after the operation that caused it had returned. */
  'session:named': { readonly sessionId: string; readonly name: string };
  /** No operation of the app goes on any more with calls that it didn't await. They may have changed the app's data. */
  'operations:ended': { readonly appId: string };
  'host:accent': { readonly accentColor: string | null };
  /** One of the desktop's own dialogs has opened or closed. */
  'host:dialog': { readonly isOpen: boolean };
  'host:update-state': UpdateState;
  'host:upgrade-required': { readonly minHostVersion: string | null };
  'cloud:changed': CloudStatus;
  /** How an install ended that no page had asked for. The launchpad shows it. */
  'host:install-result': InstallResult;
  /** Sent only to the window that started the stream. */
  'stream:frame': StreamFrame;
  /** Sent to one window, which should navigate to the route. */
  'host:navigate': { readonly route: string };
  /** Sent to one window: the user triggered one of the app's menu items, shortcuts or tray commands. */
  'host:command': { readonly appId: string; readonly commandId: string };
}

export type HostChannel = keyof HostCalls;
export type HostRequest<Channel extends HostChannel> = HostCalls[Channel]['request'];
export type HostReply<Channel extends HostChannel> = HostCalls[Channel]['reply'];
export type HostEvent = keyof HostEvents;

interface Call<Request, Reply> {
  readonly request: Request;
  readonly reply: Reply;
}

/** The reply of commands that return no data. */
export interface Done {
  readonly ok: true;
}

export interface HostInfo {
  readonly hostVersion: string;
  readonly contractVersion: number;
  /** `process.platform`: "darwin", "win32" or "linux". */
  readonly platform: string;
  readonly dataDir: string;
  readonly capabilities: HostCapabilities;
  readonly cloud: CloudStatus;
  readonly locale: string;
  /** A hex colour, or null if the desktop has no accent colour. */
  readonly accentColor: string | null;
  /** Where to get the host's installers. */
  readonly downloadPageUrl: string;
}

export interface RunOperationCall extends Omit<RunOperationRequest, 'params' | 'origin'> {
  readonly params?: Readonly<Record<string, unknown>> | undefined;
  /** Those of the params that are long: their JSON in UTF-8, which the host forwards without parsing it. */
  readonly longParams?: Uint8Array | undefined;
  readonly origin?: RunOperationRequest['origin'] | undefined;
}

export interface HostOperationReply extends RunOperationReply {
  /** In place of `result`, if that comes from another process: its JSON in UTF-8. */
  readonly resultJson?: Uint8Array | undefined;
}

/** Replaces the whole state of a session. */
export interface SavedState {
  readonly sessionId: string;
  /** A long one comes as its JSON in UTF-8, which the host stores without parsing it. */
  readonly state: SessionState | Uint8Array;
  /** The last save before a page goes may use reserved disk space. */
  readonly isLast?: boolean | undefined;
}

export interface FileUpload {
  readonly appId: string;
  readonly name: string;
  readonly mimeType: string | null;
  readonly bytes: Uint8Array;
}

/** Passed to the service unchanged. */
export interface NewCloudApp {
  readonly target?: AppTarget | undefined;
  readonly [field: string]: unknown;
}

export interface BuilderAnswer {
  readonly appId: string;
  readonly sessionId: string;
  readonly questionId: string;
  readonly answers: AgentAnswers;
}
