import { eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { apps } from '#infra/db/schema.ts';
import { pushNotification } from './notifications.ts';

export const APP_ERROR_THROTTLE_MS = 30_000;
const MAX_THROTTLED_APPS = 1000;
const MAX_ERROR_SNIPPET = 300;
/** Marks the throwaway apps that the Ulvo agent creates for experiments. */
export const ULVO_SCRATCH_SLUG_PREFIX = 'ulvo-scratch-';

const lastAppErrorPushAt = new Map<string, number>();

export interface AppError {
  readonly ownerId: string;
  readonly appId: string;
  readonly operation: string;
  readonly error?: string | undefined;
}

/** Notifies an app's owner of an error, throttled to once per 30 seconds per app. Never throws. */
export async function notifyAppError({ ownerId, appId, operation, error }: AppError): Promise<void> {
  const now = Date.now();
  if (now - (lastAppErrorPushAt.get(appId) ?? Number.NEGATIVE_INFINITY) < APP_ERROR_THROTTLE_MS) return;
  lastAppErrorPushAt.set(appId, now);
  if (lastAppErrorPushAt.size > MAX_THROTTLED_APPS) lastAppErrorPushAt.clear();
  try {
    const app = await db.select({ slug: apps.slug }).from(apps).where(eq(apps.id, appId)).get();
    if (!app || app.slug.startsWith(ULVO_SCRATCH_SLUG_PREFIX)) return;
  } catch (failure) {
    console.error('[notifications] notifyAppError app lookup failed', failure);
    return;
  }
  await pushNotification({
    userId: ownerId,
    appId,
    type: 'app_error',
    dedupeKey: `app_error:${appId}`,
    data: { operation, error: snippet(error) },
  });
}

/** Collapses an error message to one line and truncates it for a notification. */
export function snippet(text: string | undefined): string {
  const line = (text ?? '').replace(/\s+/g, ' ').trim();
  return line.length > MAX_ERROR_SNIPPET ? `${line.slice(0, MAX_ERROR_SNIPPET)}…` : line;
}
