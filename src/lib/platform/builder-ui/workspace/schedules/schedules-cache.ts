// The last schedules reply per app. The tab's badge and the panel share it, so they always agree.
import { useSyncExternalStore } from 'react';
import { Emitter } from '#base/emitter.ts';
import { requestApp } from '#platform/builder-ui/api/app-api.ts';
import type { SchedulesReply } from '#rarezaz/shared/app-console.ts';

const MAX_CACHED_APPS = 20;

/** Least recently written first. */
const cache = new Map<string, SchedulesReply>();
const updates = new Emitter<{ written: [] }>();

export const schedulesCache: ReadonlyMap<string, SchedulesReply> = cache;

export function rememberSchedules(appId: string, reply: SchedulesReply): void {
  cache.delete(appId);
  cache.set(appId, reply);
  const [oldest = appId] = cache.keys();
  if (cache.size > MAX_CACHED_APPS) cache.delete(oldest);
  updates.emit('written');
}

export const useCachedSchedules = (appId: string): SchedulesReply | undefined =>
  useSyncExternalStore(onUpdate, () => cache.get(appId));

const onUpdate = (listener: () => void) => updates.on('written', listener);

let requests = 0;
/** By app, the request whose reply is in the cache. */
const cachedRequest = new Map<string, number>();

/** A failure keeps the cached reply. */
export async function loadSchedules(appId: string): Promise<void> {
  const request = ++requests;
  const reply = await requestApp<SchedulesReply>(appId, 'GET', '/schedules');
  const { tasks, quota } = reply.ok ? reply.body : {};
  // A slow reply must not replace that of a later request.
  if (!Array.isArray(tasks) || !quota || request < (cachedRequest.get(appId) ?? 0)) return;
  cachedRequest.set(appId, request);
  rememberSchedules(appId, { tasks, quota });
}
