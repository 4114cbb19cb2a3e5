/** What a window shows. */
export type Screen =
  | {
      /** A running app, or the Builder with `sessionId` as its chat session. */
      readonly kind: 'app' | 'builder';
      readonly appId: string;
      readonly sessionId: string | undefined;
      /** React key: switching app or session remounts the screen. */
      readonly key: string;
    }
  | { readonly kind: 'launcher' };

/** The first matching pattern wins. Segments are passed still percent-encoded. */
const ROUTES: readonly (readonly [pattern: RegExp, screen: (...segments: string[]) => Screen])[] = [
  [/^\/app\/([^/]+)(?:\/s\/([^/]+))?$/, (app, session) => sessionScreen('app', app, session)],
  [/^\/build\/([^/]+)(?:\/s\/([^/]+))?$/, (app, session) => sessionScreen('builder', app, session)],
];

const sessionScreen = (kind: 'app' | 'builder', app: string, session: string | undefined): Screen => ({
  kind,
  appId: decodeURIComponent(app),
  sessionId: session && decodeURIComponent(session),
  key: `${app}:${session ?? ''}`,
});

/** Unknown routes show the launchpad. */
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
  return { kind: 'launcher' };
}

/** The route of an app. Without a session id, the host picks the session. */
export const appRoute = (appId: string, sessionId?: string): string => `/app/${sessionPath(appId, sessionId)}`;

/** The route of an app's Builder. Without a session id, it opens the current Builder session. */
export const builderRoute = (appId: string, sessionId?: string): string => `/build/${sessionPath(appId, sessionId)}`;

const sessionPath = (appId: string, sessionId?: string): string =>
  encodeURIComponent(appId) + (sessionId ? `/s/${encodeURIComponent(sessionId)}` : '');
