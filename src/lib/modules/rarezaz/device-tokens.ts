// The service's check of the tokens that desktop hosts send. Only a token's hash is stored.
import { eq } from 'drizzle-orm';
import { addMs, DAY_MS, HOUR_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { rarezazDevices } from '#infra/db/schema.ts';
import { sha256Hex } from '#infra/sha256.ts';

export const DEVICE_TOKEN_PREFIX = 'kv_';
/** Counted from the last renewal. */
const DEVICE_TOKEN_TTL_MS = 365 * DAY_MS;
const DEVICE_TOUCH_INTERVAL_MS = HOUR_MS;
const MAX_HOST_VERSION_LENGTH = 40;

const looksLikeDeviceToken = (text: string): boolean =>
  text.length === DEVICE_TOKEN_PREFIX.length + 64 && text.startsWith(DEVICE_TOKEN_PREFIX);

/** Returns null for an invalid token. A valid one is renewed at most once an hour, or when the host version changed. */
export async function validateDeviceToken(
  token: string,
  { hostVersion, now = new Date() }: { readonly hostVersion?: string | null | undefined; readonly now?: Date } = {},
): Promise<{ userId: string; deviceId: string } | null> {
  if (!looksLikeDeviceToken(token)) return null;
  const device = await db
    .select()
    .from(rarezazDevices)
    .where(eq(rarezazDevices.tokenHash, sha256Hex(token)))
    .get();
  if (!device || device.revokedAt !== null || device.expiresAt < now) return null;

  const version = hostVersion?.slice(0, MAX_HOST_VERSION_LENGTH) || device.hostVersion;
  const isStale = device.lastUsedAt === null || addMs(device.lastUsedAt, DEVICE_TOUCH_INTERVAL_MS) <= now;
  if (isStale || version !== device.hostVersion) {
    // Not awaited: if the renewal fails, the token stays valid with its old expiry.
    db.update(rarezazDevices)
      .set({ lastUsedAt: now, expiresAt: addMs(now, DEVICE_TOKEN_TTL_MS), hostVersion: version })
      .where(eq(rarezazDevices.id, device.id))
      .catch(error => console.warn('[device-tokens] renewal failed:', error));
  }
  return { userId: device.userId, deviceId: device.id };
}
