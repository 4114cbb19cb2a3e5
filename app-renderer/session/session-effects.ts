// The side effects of a running session.
import { useEffect, useLayoutEffect } from 'react';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';
import type { RuntimeTransport } from '#platform/runtime/transport/transport.ts';
import type { SessionRuntime } from './session-runtime.ts';
import { startStateSaver } from './state-saver.ts';

/** Refetches the data of a cached runtime when it is shown again, since it may be stale. */
export function useFreshData({ store, qm }: SessionRuntime): void {
  useEffect(() => {
    const { queryData, opQueries } = store.getState();
    if ([queryData, opQueries].some(data => Object.keys(data).length > 0)) qm.invalidateAll();
  }, [store, qm]);
}

/**
 * React doesn't unmount when a window closes or reloads. The host receives calls made during `pagehide` only on close;
 * on reload they must be made in `beforeunload`.
 */
const UNLOAD_EVENTS = ['beforeunload', 'pagehide'];

export function useStateSaving(store: RuntimeStore, sessionId: string, transport: RuntimeTransport): void {
  // A layout effect, so that the saver subscribes before the first page's mount effect writes to the state.
  useLayoutEffect(() => {
    const saver = startStateSaver(store, (state, options) => transport.saveSessionState(sessionId, state, options));
    for (const event of UNLOAD_EVENTS) window.addEventListener(event, saver.flush);
    return () => {
      for (const event of UNLOAD_EVENTS) window.removeEventListener(event, saver.flush);
      saver.stop();
    };
  }, [store, sessionId, transport]);
}

interface CountedSession {
  readonly appId: string;
  readonly sessionId: string;
  readonly viewerKind: string | undefined;
}

/** Sends the session-start analytics event once for each store. */
export function useSessionCount(store: RuntimeStore, { appId, sessionId, viewerKind }: CountedSession): void {
  useEffect(() => {
    const { analyticsFired, markAnalyticsFired } = store.getState();
    if (viewerKind === undefined || analyticsFired) return;
    markAnalyticsFired();
    const detail = { name: 'app_session_started', properties: { appId, sessionId, viewerKind } };
    window.dispatchEvent(new CustomEvent('kivo:analytics', { detail }));
  }, [store, appId, sessionId, viewerKind]);
}
