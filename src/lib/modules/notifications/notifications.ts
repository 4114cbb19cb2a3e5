/*
 * Stores user notifications, merging repeated events into one row per user and key. A single
 * upsert does both the first insert and the later merge, so no read is needed beforehand.
 */
import { randomUUID } from 'node:crypto';
import { sql } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { userNotifications } from '#infra/db/schema.ts';

export interface NotificationInput {
  readonly userId: string;
  readonly appId?: string | undefined;
  readonly type: string;
  /** Events with the same key share one row, which counts them until the user reads it. */
  readonly dedupeKey: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** Never throws: the caller's own work has already succeeded. */
export async function pushNotification({ userId, appId, type, dedupeKey, data }: NotificationInput): Promise<void> {
  const now = new Date();
  // Written on insert and on conflict alike; the null `readAt` makes a read notification unread
  // again.
  const latest = { appId: appId ?? null, type, data, lastEventAt: now, readAt: null };
  // Inside the update this sees the old row, even though `readAt` is reset in the same statement:
  // unread with count 1 becomes 2, read starts over at 1.
  const unread = sql`${userNotifications.readAt} IS NULL`;
  try {
    await db
      .insert(userNotifications)
      .values({ id: randomUUID(), userId, dedupeKey, ...latest, count: 1, firstEventAt: now, createdAt: now })
      .onConflictDoUpdate({
        target: [userNotifications.userId, userNotifications.dedupeKey],
        set: {
          ...latest,
          count: sql`CASE WHEN ${unread} THEN ${userNotifications.count} + 1 ELSE 1 END`,
          firstEventAt: sql`CASE WHEN ${unread} THEN ${userNotifications.firstEventAt} ELSE ${now.getTime()} END`,
        },
      });
  } catch (error) {
    console.error('[notifications] pushNotification failed', error);
  }
}
