import type { users } from '#infra/db/schema.ts';

/** Where a person's picture is served, or null without one. The time makes the address new with each picture. */
export function avatarUrlForUser(
  user: Pick<typeof users.$inferSelect, 'id' | 'avatarPath' | 'avatarUpdatedAt'>,
): string | null {
  if (user.avatarPath === null) return null;
  return `/api/account/avatar/${user.id}?v=${user.avatarUpdatedAt?.getTime() ?? 0}`;
}
