// Which pages may call which channel. Decided before the handler runs, so that a script that got into an app's page would
// reach no more than that app.
import { fieldAt } from '#base/records.ts';
import type { HostChannel, HostRequest } from '#rarezaz/shared/api.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import { appOfCloudPath } from '../cloud/cloud-proxy.ts';
import type { HostContext } from '../context.ts';

type Verdict = boolean | Promise<boolean>;

/** What a rule can ask about the calling page. An id that is undefined or unknown gives access to nothing, so it passes. */
interface Caller {
  readonly isHostScreen: boolean;
  /** The page interprets no app's document. */
  readonly isLaunchpad: boolean;
  reaches(appId: unknown): boolean;
  reachesSession(sessionId: string | undefined): Verdict;
  reachesStream(id: string): boolean;
}

type Rule<Request> = (page: Caller, request: Request) => Verdict;

const anyWindow: Rule<unknown> = () => true;
/** The launchpad, the Builder and the update panel. The Builder reaches only the app that it previews. */
const hostScreen: Rule<unknown> = (page, request) => page.isHostScreen && page.reaches(fieldAt(request, 'appId'));
/** For calls that add an app or sign in. */
const launchpad: Rule<unknown> = page => page.isLaunchpad;
/** An install replaces the app that the document itself names. */
const previewedApp: Rule<{ readonly spec: unknown }> = (page, request) =>
  hostScreen(page, request) && page.reaches(fieldAt(request.spec, 'meta', 'id'));
const namedApp: Rule<{ readonly appId: string; readonly sessionId?: string | undefined }> = (page, request) =>
  page.reaches(request.appId) && page.reachesSession(request.sessionId);
const namedSession: Rule<{ readonly sessionId: string }> = (page, request) => page.reachesSession(request.sessionId);

const RULES: { readonly [Channel in HostChannel]: Rule<HostRequest<Channel>> } = {
  'host.info': anyWindow,

  'apps.list': hostScreen,
  'apps.open': namedApp,
  'apps.installPackage': launchpad,
  'apps.installSpec': launchpad,
  'apps.installFromCloud': launchpad,
  'apps.remove': hostScreen,
  'apps.reconcile': hostScreen,
  'apps.openWindow': hostScreen,
  'apps.running': hostScreen,
  'apps.createLauncher': hostScreen,
  'apps.removeLauncher': hostScreen,
  'updates.check': hostScreen,

  'sessions.list': namedApp,
  'sessions.create': namedApp,
  'sessions.rename': namedSession,
  'sessions.delete': namedSession,

  'runtime.runOperation': namedApp,
  'runtime.saveSessionState': namedSession,
  'runtime.uploadFile': namedApp,
  'runtime.fetchInvokeOutcomes': namedSession,

  'stream.start': (page, { kind, req }) => (kind.startsWith('builder-') ? hostScreen : namedApp)(page, req),
  'stream.cancel': (page, { id }) => page.reachesStream(id),

  'cloud.setToken': launchpad,
  'cloud.logout': hostScreen,
  'cloud.status': hostScreen,
  'cloud.login': hostScreen,
  'cloud.me': anyWindow,
  'cloud.apps.list': hostScreen,
  'cloud.tierAccess': hostScreen,
  'cloud.apps.create': hostScreen,
  'cloud.request': (page, { path }) => page.isHostScreen && page.reaches(appOfCloudPath(path)),

  'builder.open': hostScreen,
  'builder.previewSpec': previewedApp,
  'builder.syncFromCloud': hostScreen,
  'builder.answer': hostScreen,
  'builder.turnState': hostScreen,
  'builder.tokenUsage': hostScreen,
  'builder.sessions.list': hostScreen,
  'builder.sessions.create': hostScreen,

  'rarezaz.apply': namedApp,
  'rarezaz.grantPaths': namedApp,
  'rarezaz.popupMenu': anyWindow,
  'shell.openExternal': anyWindow,

  // Any window may offer the update that its app's document needs.
  'updater.state': anyWindow,
  'updater.check': anyWindow,
  'updater.install': anyWindow,
  'updater.openWindow': hostScreen,
  'updater.moveToApplications': hostScreen,
};

/** Whether the page may make this call. Synchronous unless it has to look up a session's app. */
export function mayCall<Channel extends HostChannel>(
  { access, sessions, streams }: Pick<HostContext, 'access' | 'sessions' | 'streams'>,
  page: ShellPage,
  channel: Channel,
  request: HostRequest<Channel>,
): Verdict {
  const own = access.appOf(page);
  const reaches = (appId: unknown) => own === undefined || appId === undefined || appId === own;
  const caller: Caller = {
    isHostScreen: access.isHostScreen(page),
    isLaunchpad: own === undefined,
    reaches,
    reachesSession: id => own === undefined || id === undefined || sessions.appOf(id).then(reaches),
    reachesStream: id => reaches(streams.appOf(id)),
  };
  return RULES[channel](caller, request);
}
