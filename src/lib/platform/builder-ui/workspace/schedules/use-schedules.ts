import { useCallback, useEffect, useRef, useState } from 'react';
import { requestApp } from '#platform/builder-ui/api/app-api.ts';
import type { ScheduledTask, SchedulesReply } from '#rarezaz/shared/app-console.ts';
import { rememberSchedules, schedulesCache } from './schedules-cache.ts';

const RUNNING_POLL_MS = 5000;

export interface Schedules {
  /** The last good reply, at first the cached one. */
  readonly schedules: SchedulesReply | undefined;
  /** The first load hasn't ended yet. */
  readonly isLoading: boolean;
  readonly reload: () => Promise<void>;
}

export const isRunning = (task: ScheduledTask): boolean => task.runs.some(run => run.status === 'running');

/** Loads an app's scheduled tasks, and polls while one of them runs. Remount for another app. */
export function useSchedules(appId: string): Schedules {
  const [state, setState] = useState({ schedules: schedulesCache.get(appId), isLoading: true });
  // Sequence numbers, so that a slow poll can't overwrite the reload that followed a change.
  const requests = useRef({ sent: 0, shown: 0 });

  const reload = useCallback(async () => {
    const sequence = ++requests.current.sent;
    const reply = await requestApp<SchedulesReply>(appId, 'GET', '/schedules');
    if (sequence < requests.current.shown) return;
    const { tasks, quota } = reply.ok ? reply.body : {};
    const fresh = tasks && quota && { tasks, quota };
    if (fresh) {
      requests.current.shown = sequence;
      rememberSchedules(appId, fresh);
    }
    setState(({ schedules }) => ({ schedules: fresh ?? schedules, isLoading: false }));
  }, [appId]);

  useEffect(() => void reload(), [reload]);

  // `state` is a new object after every load, failed or not, so one failure doesn't end the polling.
  useEffect(() => {
    if (!state.schedules?.tasks.some(isRunning)) return;
    const timer = setTimeout(reload, RUNNING_POLL_MS);
    return () => clearTimeout(timer);
  }, [state, reload]);

  return { ...state, reload };
}
