import { useCallback, useEffect, useState } from 'react';
import type { ScheduledTask, SchedulesReply } from '#rarezaz/shared/app-console.ts';
import { loadSchedules, useCachedSchedules } from './schedules-cache.ts';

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
  const schedules = useCachedSchedules(appId);
  const [loads, setLoads] = useState(0);

  const reload = useCallback(async () => {
    await loadSchedules(appId);
    setLoads(count => count + 1);
  }, [appId]);

  useEffect(() => void reload(), [reload]);

  // `loads` also counts failures, so one of them doesn't end the polling.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `loads` starts the next wait
  useEffect(() => {
    if (!schedules?.tasks.some(isRunning)) return;
    const timer = setTimeout(reload, RUNNING_POLL_MS);
    return () => clearTimeout(timer);
  }, [schedules, loads, reload]);

  return { schedules, isLoading: loads === 0, reload };
}
