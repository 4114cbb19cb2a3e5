import { createContext, useContext, useState } from 'react';
import type { QueryManager } from '#platform/runtime/queries/query-manager.ts';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';

/** What a session holds while it runs. */
export interface SessionRuntime {
  readonly store: RuntimeStore;
  readonly qm: QueryManager;
}

/** Lets runtimes outlive the page that shows them. */
export interface SessionRuntimeCache {
  getOrCreate(sessionId: string, create: () => SessionRuntime): SessionRuntime;
}

export const SessionRuntimeCacheContext = createContext<SessionRuntimeCache | null>(null);

/** The session's runtime: of the surrounding cache, or one that lives as long as the caller shows the session. */
export function useSessionRuntime(sessionId: string, create: () => SessionRuntime): SessionRuntime {
  const cache = useContext(SessionRuntimeCacheContext);
  const [own, keep] = useState<{ sessionId: string; runtime: SessionRuntime }>();
  if (cache) return cache.getOrCreate(sessionId, create);
  if (own?.sessionId === sessionId) return own.runtime;
  const runtime = create();
  keep({ sessionId, runtime });
  return runtime;
}
