import { and, eq, gt, isNull, or } from 'drizzle-orm';
import { DAY_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { appShareLinks } from '#infra/db/schema.ts';
import { sha256Hex } from '#infra/sha256.ts';

/** The lifetimes that a link can be given. A permanent link has no expiry. */
export const SHARE_LINK_LIFETIMES_MS = { '14d': 14 * DAY_MS, '30d': 30 * DAY_MS } as const;

/** Only the hash of a token is stored. */
export const hashShareToken = (token: string): string => sha256Hex(token);

/** The app of a link that is neither revoked nor expired, or null. */
export async function resolveShareToken(token: string | null | undefined): Promise<{ appId: string } | null> {
  if (!token) return null;
  const live = and(
    eq(appShareLinks.tokenHash, hashShareToken(token)),
    isNull(appShareLinks.revokedAt),
    or(isNull(appShareLinks.expiresAt), gt(appShareLinks.expiresAt, new Date())),
  );
  return (await db.select({ appId: appShareLinks.appId }).from(appShareLinks).where(live).get()) ?? null;
}

export async function isValidShareForApp(appId: string, token: string | null | undefined): Promise<boolean> {
  return (await resolveShareToken(token))?.appId === appId;
}
