import type { users } from '#infra/db/schema.ts';

/** The URL of a user's avatar, or null. The timestamp busts caches when the avatar changes. */
export function avatarUrlForUser(
  user: Pick<typeof users.$inferSelect, 'id' | 'avatarPath' | 'avatarUpdatedAt'>,
): string | null {
  if (user.avatarPath === null) return null;
  return `/api/account/avatar/${user.id}?v=${user.avatarUpdatedAt?.getTime() ?? 0}`;
}
