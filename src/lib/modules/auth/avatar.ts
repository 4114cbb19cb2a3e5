import type { users } from '#infra/db/schema.ts';
import { getRequestContext } from '#infra/request-context.ts';

/** The largest avatar image that the service accepts. */
export const MAX_AVATAR_BYTES = 2 * 1024 * 1024;

const avatarObjectKey = (userId: string, version: number): string => `avatars/${userId}/${version}`;

/** The URL of a user's avatar, or null. The timestamp busts caches when the avatar changes. */
export function avatarUrlForUser(
  user: Pick<typeof users.$inferSelect, 'id' | 'avatarPath' | 'avatarUpdatedAt'>,
): string | null {
  if (!user.avatarPath) return null;
  const version = user.avatarUpdatedAt?.getTime() ?? 0;
  const publicUrl = getRequestContext()?.publicAssetUrl?.(avatarObjectKey(user.id, version));
  return publicUrl ?? `/api/account/avatar/${user.id}?v=${version}`;
}
