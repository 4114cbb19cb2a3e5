/** What a window shows. */
export type Screen =
  | {
      readonly kind: 'app';
      readonly appId: string;
      readonly sessionId: string | undefined;
      /** React key: switching app or session remounts the screen. */
      readonly key: string;
    }
  /** `pendingInstall`: the id of an app that the user is asked to install. */
  | { readonly kind: 'launcher'; readonly pendingInstall: string | undefined };

const LAUNCHER: Screen = { kind: 'launcher', pendingInstall: undefined };

/** The first matching pattern wins. Segments are passed still percent-encoded. */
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

/** Unknown routes show the launcher. */
export function screenFor(route: string): Screen {
  for (const [pattern, screen] of ROUTES) {
    const match = pattern.exec(route);
    if (!match) continue;
    try {
      return screen(...match.slice(1));
    } catch {
      // Malformed percent-encoding: treat as an unknown route.
    }
  }
  return LAUNCHER;
}

/** The route of an app. Without a session id, the host picks the session. */
export const appRoute = (appId: string, sessionId?: string): string =>
  `/app/${encodeURIComponent(appId)}${sessionId ? `/s/${encodeURIComponent(sessionId)}` : ''}`;

/** The route of an app's Builder. Without a session id, the service picks the session. */
export const builderRoute = (appId: string, sessionId?: string): string =>
  `/build/${encodeURIComponent(appId)}${sessionId ? `/s/${encodeURIComponent(sessionId)}` : ''}`;
