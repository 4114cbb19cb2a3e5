import { renameSessionByUser } from '#modules/apps/sessions/session-names.ts';
import { deleteSessionByUser } from '#modules/apps/sessions/session-store.ts';
import { hostCapabilities } from '#platform/dsl/compatibility/compatibility.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { ALLOWED_URL_SCHEMES } from '#platform/operations/platform/rarezaz/rarezaz.ts';
import type { Done, HostChannel, HostReply, HostRequest } from '#rarezaz/shared/api.ts';
import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import { DOWNLOAD_PAGE_URL, IPC_CONTRACT_VERSION } from '#rarezaz/shared/product.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import { openBuilder, syncBuilderPreview } from '../apps/builder.ts';
import { installFromCloud, installPackage } from '../apps/installer.ts';
import { reconcileInstalledApps, toAvailableUpdate } from '../apps/reconcile.ts';
import { proxyCloudRequest } from '../cloud/cloud-proxy.ts';
import type { HostContext } from '../context.ts';
import { failure, RouteError } from '../errors.ts';
import { popupNativeMenu, systemAccentColor } from '../integration/native-ui.ts';
import { mayFollowLink } from '../windows/user-action.ts';
import { parseRequest } from './request-schemas.ts';

type Handlers = {
  readonly [Channel in HostChannel]: (
    request: HostRequest<Channel>,
    sender: ShellPage,
  ) => HostReply<Channel> | Promise<HostReply<Channel>>;
};

const done: Done = { ok: true };

/** Registers a handler for every IPC channel. */
export function registerIpc(context: HostContext): void {
  const handlers = createHandlers(context);
  for (const channel of Object.keys(handlers) as HostChannel[]) {
    context.shell.handle(channel, (sender, request) => answer(handlers, channel, request, sender));
  }
  context.shell.onQuit(() => context.streams.cancelAll());
}

async function answer<Channel extends HostChannel>(
  handlers: Handlers,
  channel: Channel,
  request: unknown,
  sender: ShellPage,
): Promise<HostReply<Channel>> {
  try {
    return await handlers[channel](parseRequest(channel, request), sender);
  } catch (error) {
    const message = Error.isError(error) ? error.message : 'error';
    throw Object.assign(new Error(message, { cause: error }), { ipc: failure(error) });
  }
}

function createHandlers(context: HostContext): Handlers {
  const { shell, runtime, apps, sessions, runtimeApi, streams, cloud, windows } = context;
  const { integration, rarezazHost, launchers, updater, telemetry, broadcast } = context;
  const userId = runtime.viewer.user.id;

  /** Broadcasts "apps:changed" after work that may have changed the app list. */
  async function changingApps<Reply>(work: Promise<Reply>): Promise<Reply> {
    const reply = await work;
    broadcast('apps:changed');
    return reply;
  }

  async function installing(work: Promise<InstallResult>, source?: 'package' | 'cloud'): Promise<InstallResult> {
    const result = await work;
    if (source) telemetry.install(source, result);
    if (result.ok) broadcast('apps:changed');
    return result;
  }

  return {
    'host.info': () => ({
      hostVersion: HOST_VERSION,
      contractVersion: IPC_CONTRACT_VERSION,
      platform: shell.platform,
      dataDir: runtime.dataDir,
      capabilities: hostCapabilities(),
      cloud: cloud.status(),
      locale: context.locale,
      accentColor: systemAccentColor(shell),
      downloadPageUrl: DOWNLOAD_PAGE_URL,
    }),

    'apps.list': () => apps.list(),
    'apps.open': ({ appId, sessionId }) => sessions.open(appId, sessionId),
    'apps.installPackage': ({ path }) => installing(installPackage(context, path), 'package'),
    'apps.installSpec': ({ spec, source = 'local' }) => installing(apps.installSpec({ spec, source })),
    'apps.remove': ({ appId }) => changingApps(apps.remove(appId).then(() => done)),

    'sessions.list': ({ appId }) => sessions.listSessions(appId),
    'sessions.create': ({ appId }) => sessions.createSession(appId),
    'sessions.rename': async ({ sessionId, name }) => {
      await renameSessionByUser(userId, sessionId, name);
      return done;
    },
    'sessions.delete': async ({ sessionId }) => {
      await deleteSessionByUser(userId, sessionId);
      // Best effort: the local delete has succeeded, and must also work offline.
      void cloud.deleteSessionAnchor(sessionId).catch(() => {});
      return done;
    },

    'runtime.runOperation': call => runtimeApi.runOperation(call),
    'runtime.saveSessionState': async ({ sessionId, state }) => {
      await runtimeApi.saveSessionState(sessionId, state);
      return done;
    },
    'runtime.uploadFile': upload => runtimeApi.uploadFile(upload),
    'runtime.fetchInvokeOutcomes': ({ sessionId }) => runtimeApi.fetchInvokeOutcomes(sessionId),

    'stream.start': (request, sender) => streams.start(sender, request),
    'stream.cancel': ({ id }) => {
      streams.cancel(id);
      return done;
    },

    'cloud.setToken': async ({ token }) => {
      const status = await cloud.setToken(token);
      telemetry.track('Account.connected');
      return status;
    },
    'cloud.logout': async () => {
      const status = await cloud.logoutRemote();
      telemetry.track('Account.signedOut');
      return status;
    },
    'cloud.status': () => cloud.status(),
    'cloud.login': async () => {
      const url = cloud.startSignIn();
      await shell.openExternal(url);
      return { url };
    },
    'cloud.me': () => cloud.me(),
    'cloud.apps.list': async () => {
      const own = await cloud.listOwnApps();
      return own.apps.map(app => {
        const version = apps.installedVersion(app.id);
        return {
          ...app,
          landingUrl: cloud.baseUrl + app.landingPath,
          installed: version !== undefined,
          installedVersionId: version ?? null,
        };
      });
    },
    'cloud.tierAccess': () => cloud.tierAccess(),
    'cloud.apps.create': async fields => {
      const appId = await cloud.createApp(fields);
      telemetry.track('App.created', { target: fields.target ?? 'web' });
      return { appId };
    },

    'apps.installFromCloud': ({ appId, version }) => installing(installFromCloud(context, appId, version), 'cloud'),
    'apps.reconcile': () => changingApps(reconcileInstalledApps(apps, cloud).then(() => apps.list())),
    'updates.check': async () => {
      const installed = (await apps.list()).map(({ id: appId, versionId }) => ({ appId, versionId }));
      const { updates } = await cloud.checkUpdates(installed);
      return {
        checkedAt: new Date().toISOString(),
        apps: updates.map(update => {
          const { versionId: latestVersionId, minHostVersion, compatible } = toAvailableUpdate(update);
          return { appId: update.appId, latestVersionId, minHostVersion, compatible };
        }),
      };
    },

    'builder.open': async ({ appId, sessionId }) => {
      const opened = await openBuilder(context, appId, sessionId);
      telemetry.track('Builder.opened');
      return opened;
    },
    'builder.previewSpec': ({ appId, spec }) => changingApps(apps.applyPreviewSpec(appId, spec)),
    'builder.syncFromCloud': ({ appId }) => syncBuilderPreview(context, appId),
    'builder.answer': async answer => {
      await cloud.builderAnswer(answer);
      return done;
    },
    'builder.turnState': session => cloud.builderTurnState(session),
    'builder.tokenUsage': session => cloud.builderTokenUsage(session),
    'builder.sessions.list': ({ appId }) => cloud.builderSessions(appId),
    'builder.sessions.create': ({ appId }) => cloud.createBuilderSession(appId),

    'apps.openWindow': async ({ appId, sessionId }) => {
      const { id: windowId } = await windows.open(appId, sessionId);
      return { ...done, windowId };
    },
    'apps.running': () => windows.runningAppIds(),

    'rarezaz.apply': ({ appId, model }, sender) => {
      integration.apply(sender, appId, model);
      return done;
    },
    'rarezaz.grantPaths': ({ appId, paths }, sender) => {
      if (!windows.mayAccess(sender, appId)) throw new RouteError('not the app of this window', 403, 'forbidden');
      rarezazHost.grant(appId, paths);
      return done;
    },
    'rarezaz.popupMenu': async ({ items }, sender) => ({ index: await popupNativeMenu(shell, sender, items) }),

    'apps.createLauncher': async ({ appId }) => {
      const { path } = await changingApps(launchers.create(appId));
      telemetry.track('Launcher.created');
      return { ...done, path };
    },
    'apps.removeLauncher': ({ appId }) => changingApps(launchers.remove(appId).then(() => done)),

    'shell.openExternal': async ({ url }, sender) => {
      const { protocol, href } = new URL(url);
      if (!ALLOWED_URL_SCHEMES.includes(protocol)) {
        throw new RouteError('blocked URL scheme', 400, 'blocked_scheme');
      }
      if (!mayFollowLink(sender, href))
        throw new RouteError('opening a link needs a user action', 403, 'no_user_action');
      await shell.openExternal(href);
      return done;
    },

    'updater.state': () => updater.state,
    'updater.check': () => updater.check(true),
    'updater.install': () => {
      updater.install();
      return done;
    },

    'cloud.request': request => proxyCloudRequest(cloud, request),

    'updater.openWindow': () => {
      updater.checkInteractive();
      return done;
    },
    'updater.moveToApplications': async request => ({
      ok: await updater.moveToApplications(request?.confirmed === true),
    }),
  };
}
