import { useRuntimeStore, useRuntimeStoreApi } from '#platform/runtime/react/runtime-hooks.ts';
import { readPath } from '#platform/runtime/state/paths.ts';

/** The key of the session state under which nodes remember how people arranged them. It is saved with the session. */
export const UI_STATE_KEY = '__ui';

/** A value that a node remembers by its id. A node without one always has the default. */
export function useUiState<T>(
  nodeId: string | undefined,
  key: string,
  defaultValue: T,
): [value: T, set: (value: T) => void] {
  const store = useRuntimeStoreApi();
  const path = nodeId === undefined ? undefined : `${UI_STATE_KEY}.${nodeId}.${key}`;
  const stored = useRuntimeStore(({ state }) => (path === undefined ? undefined : readPath(state, path)));
  return [
    (stored as T | null | undefined) ?? defaultValue,
    value => {
      if (path !== undefined) store.getState().setState(path, value);
    },
  ];
}
