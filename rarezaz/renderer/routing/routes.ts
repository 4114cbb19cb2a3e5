/** What a window shows. */
export type Screen =
  | {
      readonly kind: 'app';
      readonly appId: string;
      readonly sessionId: string | undefined;
      /** Another app or session is a fresh start of the screen. */
      readonly key: string;
    }
  /** `pendingInstall`: an app that the person is asked to install. */
  | { readonly kind: 'launcher'; readonly pendingInstall: string | undefined };

const LAUNCHER: Screen = { kind: 'launcher', pendingInstall: undefined };

/** The first pattern that fits decides. Segments are given as they stand in the route. */
const ROUTES: readonly (readonly [pattern: RegExp, screen: (...segments: string[]) => Screen])[] = [
  [
    /^\/app\/([^/]+)(?:\/s\/([^/]+))?$/,
    (app, session) => ({
      kind: 'app',
      appId: decodeURIComponent(app),
      sessionId: session && decodeURIComponent(session),
      key: `${app}:${session ?? ''}`,
    }),
  ],
  [/^\/install\/([^/]+)$/, app => ({ kind: 'launcher', pendingInstall: decodeURIComponent(app) })],
];

/** Whatever is no known route shows the launcher. */
export function screenFor(route: string): Screen {
  for (const [pattern, screen] of ROUTES) {
    const match = pattern.exec(route);
    if (!match) continue;
    try {
      return screen(...match.slice(1));
    } catch {
      // Encoded wrongly.
    }
  }
  return LAUNCHER;
}

/** The route of an app: of one session, or of whichever the host picks. */
export const appRoute = (appId: string, sessionId?: string): string =>
  `/app/${encodeURIComponent(appId)}${sessionId ? `/s/${encodeURIComponent(sessionId)}` : ''}`;
