// What the Builder screen reads from the service besides the draft. Each is fetched on sign-in and on `refresh`.
import { useCallback, useEffect, useRef, useState } from 'react';
import { requestApp } from '#platform/builder-ui/api/app-api.ts';
import { type AppEditorProps, useServiceCopy } from '#platform/builder-ui/api/service-copy.ts';
import { loadSchedules, useCachedSchedules } from '#platform/builder-ui/workspace/schedules/schedules-cache.ts';
import type { AppWorkspace } from '#rarezaz/shared/app-console.ts';

export interface WorkspaceState {
  readonly data: AppWorkspace | null;
  /** Why the last fetch failed. `data` keeps its previous value. */
  readonly error: string | undefined;
  readonly refresh: () => void;
  /** Applies a change that the service has confirmed, without fetching again. */
  readonly patch: (fields: Partial<AppWorkspace>) => void;
  readonly patchApp: AppEditorProps['onPatch'];
}

export function useAppWorkspace(appId: string, isSignedIn: boolean): WorkspaceState {
  const [data, workspace] = useServiceCopy<AppWorkspace>();
  const [error, setError] = useState<string>();
  const refresh = useRefresh(
    isSignedIn,
    useCallback(async () => {
      const show = workspace.startLoad();
      return { show, reply: await requestApp<AppWorkspace>(appId, 'GET', '/workspace') };
    }, [appId, workspace]),
    useCallback(({ show, reply }) => {
      if (!reply.ok) return setError(reply.message);
      if (!reply.body.app) return setError('unexpected reply');
      setError(undefined);
      show(reply.body as AppWorkspace);
    }, []),
  );
  return {
    data,
    error,
    refresh,
    patch: fields => void workspace.change(before => before && { ...before, ...fields }),
    async patchApp(fields, write) {
      const result = await workspace.change(
        before => before && { ...before, app: { ...before.app, ...fields } },
        write,
      );
      // The change may have taken place, and only its answer been lost.
      if (result !== true) refresh();
      return result;
    },
  };
}

export interface SchedulesBadge {
  readonly count: number | null;
  /** The number of disabled tasks, or 0 once the user has seen exactly these. */
  readonly alertCount: number;
  readonly refresh: () => void;
}

export function useSchedulesBadge(appId: string, isSignedIn: boolean, isTabOpen: boolean): SchedulesBadge {
  const storageKey = `kivo.builder.schedulesSeen.${appId}`;
  const schedules = useCachedSchedules(appId);
  const [seen, setSeen] = useState(() => withStorage(storage => storage.getItem(storageKey)) ?? '');
  const refresh = useRefresh(
    isSignedIn,
    useCallback(() => loadSchedules(appId), [appId]),
  );

  const disabledIds = schedules?.tasks.filter(({ enabled }) => enabled === false).map(({ id }) => id);
  const signature = disabledIds?.sort().join(',');
  useEffect(() => {
    if (!isTabOpen || signature === undefined) return;
    withStorage(storage => storage.setItem(storageKey, signature));
    setSeen(signature);
  }, [isTabOpen, signature, storageKey]);

  const alertCount = disabledIds && signature !== seen ? disabledIds.length : 0;
  return { count: schedules?.tasks.length ?? null, alertCount, refresh };
}

function withStorage<Result>(use: (storage: Storage) => Result): Result | undefined {
  try {
    return use(localStorage);
  } catch {
    // Without storage, the alert just shows again on the next visit.
    return undefined;
  }
}

/** Fetches when the user is or becomes signed in, and returns a function that refetches. Stale replies are dropped. */
function useRefresh<Reply>(
  isSignedIn: boolean,
  fetch: () => Promise<Reply>,
  apply?: (reply: Reply) => void,
): () => void {
  const latest = useRef(0);
  const refresh = useCallback(() => {
    const request = ++latest.current;
    if (isSignedIn) void fetch().then(reply => request === latest.current && apply?.(reply));
  }, [isSignedIn, fetch, apply]);
  useEffect(refresh, [refresh]);
  return refresh;
}
