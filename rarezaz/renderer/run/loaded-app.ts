import { useCallback, useEffect, useState } from 'react';
import { markdownModule } from '#app-renderer/markdown/lazy-markdown.tsx';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { loadSpecEnvelope, SpecEnvelopeUnsupportedError } from '#platform/dsl/loading/load-spec.ts';
import { onSessionRenamed } from '#platform/runtime/transport/session-renamed.ts';
import type { HostEvents } from '#rarezaz/shared/api.ts';
import type { OpenedApp, SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, onHostEvent } from '#rarezaz/shared/invoke-host.ts';

/** The result of opening an app. */
export type LoadedApp =
  | { readonly kind: 'loading' }
  | { readonly kind: 'failed'; readonly message: string }
  /** Its document is written for a newer host. */
  | { readonly kind: 'unsupported'; readonly minHostVersion: string }
  | ReadyApp;

export interface ReadyApp {
  readonly kind: 'ready';
  readonly opened: OpenedApp;
  readonly spec: AppSpec;
  /** The number of document parts that this host can't render. */
  readonly degradedCount: number;
}

/**
 * Opens the given session, or the host's pick. During a reload the previous result stays on screen, and afterwards its
 * document does.
 */
export function useLoadedApp(
  appId: string,
  sessionId: string | undefined,
): readonly [app: LoadedApp, reload: () => void] {
  const [app, setApp] = useState<LoadedApp>({ kind: 'loading' });
  const [loads, setLoads] = useState(0);
  const reload = useCallback(() => setLoads(count => count + 1), []);
  // A reload keeps to the session on screen, although another window may have created a newer one.
  const shownSession = app.kind === 'ready' ? app.opened.session.id : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new route and `loads` trigger a fetch
  useEffect(() => {
    let isCurrent = true;
    const show = (next: LoadedApp) =>
      isCurrent && setApp(before => (before.kind === 'failed' ? before : reloaded(before, next)));
    invokeHost('apps.open', { appId, sessionId: sessionId ?? shownSession })
      .then(readOpenedApp)
      .then(show, (error: Error) => show({ kind: 'failed', message: error.message }));
    return () => {
      isCurrent = false;
    };
  }, [appId, sessionId, loads]);
  useEffect(() => {
    const rename = (renamed: SessionName) => setApp(before => withSessionName(before, renamed));
    const subscriptions = [
      // Agent turns report a name inside the page; the host reports the names that operations cause.
      onSessionRenamed(rename),
      onHostEvent('session:named', rename),
      // The user may have another name, and the service has the chats of agents.
      onHostEvent('cloud:changed', reload),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, [reload]);
  return [app, reload];
}

/**
 * A running session keeps its document, since its queries and actions come from there. An update that was installed
 * meanwhile is shown when the window is reloaded or opens another session.
 */
function reloaded(before: LoadedApp, next: LoadedApp): LoadedApp {
  if (before.kind !== 'ready' || next.kind !== 'ready') return next;
  const { app, spec, session } = before.opened;
  return next.opened.session.id === session.id ? { ...before, opened: { ...next.opened, app, spec } } : next;
}

type SessionName = HostEvents['session:named'];

/** Patches instead of reloading, so that the running app keeps its document. */
function withSessionName(app: LoadedApp, { sessionId, name }: SessionName): LoadedApp {
  if (app.kind !== 'ready') return app;
  const { opened } = app;
  if (![opened.session, ...opened.sessions].some(({ id }) => id === sessionId)) return app;
  const renamed = (session: SessionSummary) => (session.id === sessionId ? { ...session, name } : session);
  return { ...app, opened: { ...opened, session: renamed(opened.session), sessions: opened.sessions.map(renamed) } };
}

const SHOWS_MARKDOWN = /"type":"(Markdown|ChatPanel)"/;

async function readOpenedApp(opened: OpenedApp): Promise<LoadedApp> {
  // Before the first page: its texts would change their look and height in front of the user. Searches only the pages,
  // since the rows that a document brings along can take megabytes.
  if (SHOWS_MARKDOWN.test(JSON.stringify(opened.spec.pages))) await markdownModule.load();
  try {
    const { spec, degraded } = loadSpecEnvelope(opened.spec);
    return { kind: 'ready', opened, spec, degradedCount: degraded.length };
  } catch (error) {
    if (!(error instanceof SpecEnvelopeUnsupportedError)) throw error;
    return { kind: 'unsupported', minHostVersion: opened.app.minHostVersion };
  }
}
