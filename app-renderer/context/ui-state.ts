import { useState } from 'react';
import { useRuntimeStore, useRuntimeStoreApi } from '#platform/runtime/react/runtime-hooks.ts';
import { readPath } from '#platform/runtime/state/paths.ts';

/** The session state key for nodes' UI state, such as pane sizes. Saved with the session. */
export const UI_STATE_KEY = '__ui';

/** UI state stored under a node's id. A node without an id keeps it only while it is mounted. */
export function useUiState<T>(
  nodeId: string | undefined,
  key: string,
  defaultValue: T,
): [value: T, set: (value: T) => void] {
  const store = useRuntimeStoreApi();
  const [local, setLocal] = useState<T>();
  const path = nodeId === undefined ? undefined : `${UI_STATE_KEY}.${nodeId}.${key}`;
  const stored = useRuntimeStore(({ state }) => (path === undefined ? local : readPath(state, path)));
  return [
    (stored as T | null | undefined) ?? defaultValue,
    value => {
      if (path === undefined) setLocal(value);
      else store.getState().setState(path, value);
    },
  ];
}
