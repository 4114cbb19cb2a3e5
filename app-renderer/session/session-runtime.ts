import { createContext, useContext, useState } from 'react';
import type { QueryManager } from '#platform/runtime/queries/query-manager.ts';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';

/** The store and query manager of a running session. */
export interface SessionRuntime {
  readonly store: RuntimeStore;
  readonly qm: QueryManager;
}

/** Keeps runtimes alive after their component unmounts. */
export interface SessionRuntimeCache {
  getOrCreate(sessionId: string, create: () => SessionRuntime): SessionRuntime;
}

export const SessionRuntimeCacheContext = createContext<SessionRuntimeCache | null>(null);

/** Returns the session's runtime from the surrounding cache. Without a cache it lives in component state. */
export function useSessionRuntime(sessionId: string, create: () => SessionRuntime): SessionRuntime {
  const cache = useContext(SessionRuntimeCacheContext);
  const [local, setLocal] = useState<{ sessionId: string; runtime: SessionRuntime }>();
  if (cache) return cache.getOrCreate(sessionId, create);
  if (local?.sessionId === sessionId) return local.runtime;
  const runtime = create();
  setLocal({ sessionId, runtime });
  return runtime;
}
