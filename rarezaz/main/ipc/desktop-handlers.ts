import { hostCapabilities } from '#platform/dsl/compatibility/compatibility.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { ALLOWED_URL_SCHEMES } from '#platform/operations/platform/rarezaz/rarezaz.ts';
import { DOWNLOAD_PAGE_URL, IPC_CONTRACT_VERSION } from '#rarezaz/shared/product.ts';
import type { HostContext } from '../context.ts';
import { RouteError } from '../errors.ts';
import { popupNativeMenu, systemAccentColor } from '../integration/native-ui.ts';
import { mayFollowLink } from '../windows/user-action.ts';
import { done, type HandlersOf } from './handlers.ts';

/** The host itself and the desktop around it. */
export function desktopHandlers(context: HostContext): HandlersOf<'host' | 'rarezaz' | 'shell' | 'updater'> {
  const { shell, runtime, cloud, integration, rarezazHost, updater } = context;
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

    'rarezaz.apply': ({ appId, model }, sender) => {
      integration.apply(sender, appId, model);
      return done;
    },
    'rarezaz.grantPaths': ({ appId, paths }, { givenPaths }) => {
      const given = paths.filter(path => givenPaths.has(path));
      rarezazHost.grant(appId, given);
      return done;
    },
    'rarezaz.popupMenu': async ({ items }, sender) => ({ index: await popupNativeMenu(shell, sender, items) }),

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
    'updater.openWindow': () => {
      updater.checkInteractive();
      return done;
    },
    'updater.moveToApplications': async request => ({
      ok: await updater.moveToApplications(request?.confirmed === true),
    }),
  };
}
