// What a session needs beside being drawn.
import { useEffect, useLayoutEffect } from 'react';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';
import type { RuntimeTransport } from '#platform/runtime/transport/transport.ts';
import type { SessionRuntime } from './session-runtime.ts';
import { startStateSaver } from './state-saver.ts';

/** A runtime that was shown before comes back with the data of that time. */
export function useFreshData({ store, qm }: SessionRuntime): void {
  useEffect(() => {
    const { queryData, opQueries } = store.getState();
    if ([queryData, opQueries].some(data => Object.keys(data).length > 0)) qm.invalidateAll();
  }, [store, qm]);
}

/**
 * A window that closes or reloads takes its page away without taking it down. While the page goes, a host still hears it
 * only if the window closes; at a reload, only before.
 */
const PAGE_ENDS = ['beforeunload', 'pagehide'];

export function useStateSaving(store: RuntimeStore, sessionId: string, transport: RuntimeTransport): void {
  // A layout effect, since the first page writes to the state in an effect of its own, which runs after all of these.
  useLayoutEffect(() => {
    const saver = startStateSaver(store, (state, options) => transport.saveSessionState(sessionId, state, options));
    for (const event of PAGE_ENDS) window.addEventListener(event, saver.flush);
    return () => {
      for (const event of PAGE_ENDS) window.removeEventListener(event, saver.flush);
      saver.stop();
    };
  }, [store, sessionId, transport]);
}

interface CountedSession {
  readonly appId: string;
  readonly sessionId: string;
  readonly viewerKind: string | undefined;
}

/** Counts a session once, however often it is shown. */
export function useSessionCount(store: RuntimeStore, { appId, sessionId, viewerKind }: CountedSession): void {
  useEffect(() => {
    const { analyticsFired, markAnalyticsFired } = store.getState();
    if (viewerKind === undefined || analyticsFired) return;
    markAnalyticsFired();
    const detail = { name: 'app_session_started', properties: { appId, sessionId, viewerKind } };
    window.dispatchEvent(new CustomEvent('kivo:analytics', { detail }));
  }, [store, appId, sessionId, viewerKind]);
}
