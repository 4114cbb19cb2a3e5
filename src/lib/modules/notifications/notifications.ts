import { randomUUID } from 'node:crypto';
import { sql } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { userNotifications } from '#infra/db/schema.ts';

export interface Notice {
  readonly userId: string;
  readonly appId?: string | undefined;
  readonly type: string;
  /** Events of one key share one row, which counts them until the person has read it. */
  readonly dedupeKey: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** Never fails: whoever has something to tell has already done its work. */
export async function pushNotification({ userId, appId, type, dedupeKey, data }: Notice): Promise<void> {
  const now = new Date();
  const latest = { appId: appId ?? null, type, data, lastEventAt: now, readAt: null };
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
