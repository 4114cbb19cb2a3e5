// The last schedules reply per app. The tab's badge and the panel both write it, so the panel opens with data.
import type { SchedulesReply } from '#rarezaz/shared/app-console.ts';

const MAX_CACHED_APPS = 20;

/** Least recently written first. */
const cache = new Map<string, SchedulesReply>();

export const schedulesCache: ReadonlyMap<string, SchedulesReply> = cache;

export function rememberSchedules(appId: string, reply: SchedulesReply): void {
  cache.delete(appId);
  cache.set(appId, reply);
  const [oldest = appId] = cache.keys();
  if (cache.size > MAX_CACHED_APPS) cache.delete(oldest);
}
