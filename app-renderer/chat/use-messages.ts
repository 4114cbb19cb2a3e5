import { useCallback, useSyncExternalStore } from 'react';
import { useRuntimeStoreApi } from '#platform/runtime/react/runtime-hooks.ts';
import type { AgentMessage } from '#platform/runtime/state/store.ts';

/**
 * The session's agent messages, updated at most once a frame. A reattached stream replays hundreds of events at once,
 * and rendering each would parse the reply's Markdown as often.
 */
export function useMessages(): readonly AgentMessage[] {
  const store = useRuntimeStoreApi();
  const subscribe = useCallback(
    (notify: () => void) => {
      let frame = 0;
      const unsubscribe = store.subscribe(({ messages }, previous) => {
        if (messages === previous.messages) return;
        cancelAnimationFrame(frame);
        frame = requestAnimationFrame(notify);
      });
      return () => {
        cancelAnimationFrame(frame);
        unsubscribe();
      };
    },
    [store],
  );
  return useSyncExternalStore(subscribe, () => store.getState().messages);
}
