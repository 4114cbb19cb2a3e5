import { withTimeout } from '#base/with-timeout.ts';
import { installPreview, openBuilder, syncBuilderPreview } from '../apps/builder.ts';
import { openCloudClient } from '../cloud/cloud.ts';
import { proxyCloudRequest } from '../cloud/cloud-proxy.ts';
import type { HostContext } from '../context.ts';
import { CloudError } from '../errors.ts';
import { done, type HandlersOf } from './handlers.ts';

const TOKEN_CHECK_TIMEOUT_MS = 10_000;

/** The user's account and the Builder, which live in the service. */
export function cloudHandlers(context: HostContext): HandlersOf<'cloud' | 'builder'> {
  const { shell, access, apps, cloud, telemetry, broadcast } = context;

  /** Only the service's own refusal counts. If it can't be asked, the token may be right all the same. */
  async function isRefused(token: string): Promise<boolean> {
    const user = openCloudClient(shell, cloud.baseUrl, token).me();
    return (await withTimeout(TOKEN_CHECK_TIMEOUT_MS, user, undefined).catch(() => undefined)) === null;
  }

  return {
    'cloud.setToken': async ({ token }) => {
      if (token.trim() !== '' && (await isRefused(token.trim()))) throw new CloudError('invalid token');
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
    'cloud.request': request => proxyCloudRequest(cloud, request),

    'builder.open': async ({ appId, sessionId }, sender) => {
      access.show(sender, appId, 'builder');
      const opened = await openBuilder(context, appId, sessionId);
      telemetry.track('Builder.opened');
      return opened;
    },
    'builder.previewSpec': async ({ appId, spec, mayAsk }) => {
      const result = await installPreview(context, appId, spec, mayAsk);
      broadcast('apps:changed');
      return result;
    },
    'builder.syncFromCloud': ({ appId }) => syncBuilderPreview(context, appId),
    'builder.answer': async answer => {
      await cloud.builderAnswer(answer);
      return done;
    },
    'builder.turnState': session => cloud.builderTurnState(session),
    'builder.tokenUsage': session => cloud.builderTokenUsage(session),
    'builder.sessions.list': ({ appId }) => cloud.builderSessions(appId),
    'builder.sessions.create': ({ appId }) => cloud.createBuilderSession(appId),
  };
}
