// Checks that an asset must pass before it is stored.
import { eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { users } from '#infra/db/schema.ts';
import { assertStorageCapAllows, StorageCapError } from '#modules/billing/storage-cap.ts';
import { getUserPlanCode } from '#modules/billing/user-plan.ts';
import { type AssetScope, AssetServiceError } from './types.ts';

export const MAX_ASSET_BYTES = 50 * 1024 * 1024;

/** While true, all owners may store any MIME type, not only administrators. */
const TEMP_ALLOW_ANY_MIME_FOR_ALL_USERS: boolean = true;

const MIME_SHAPE_RE = /^[a-z0-9][a-z0-9!#$&^_.+-]{0,126}\/[a-z0-9][a-z0-9!#$&^_.+-]{0,126}$/;

const APP_ASSET_MIMES = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/gif',
  'image/svg+xml',
  'application/pdf',
  'application/json',
  'text/plain',
  'text/csv',
  'text/markdown',
];

const BUILDER_ASSET_MIMES = [
  ...APP_ASSET_MIMES,
  'application/zip',
  'application/x-zip-compressed',
  'application/x-yaml',
  'text/yaml',
  'text/x-yaml',
  'application/xml',
  'text/xml',
  'text/html',
  'text/css',
  'text/javascript',
  'application/javascript',
  'text/typescript',
  'application/typescript',
];

const SCOPE_MIME_ALLOW: Readonly<Record<AssetScope, readonly string[]>> = {
  'app-asset': APP_ASSET_MIMES,
  'builder-asset': BUILDER_ASSET_MIMES,
  'skill-asset': BUILDER_ASSET_MIMES,
  legacy: [],
};

export function isMimeAllowed(scope: AssetScope, mimeType: string | null | undefined, anyType: boolean): boolean {
  const type = (mimeType ?? '').toLowerCase().trim();
  return anyType && scope !== 'legacy' ? MIME_SHAPE_RE.test(type) : SCOPE_MIME_ALLOW[scope].includes(type);
}

export async function assertMimeAllowed(
  ownerId: string,
  scope: AssetScope,
  mime: string | null | undefined,
): Promise<void> {
  const anyType = TEMP_ALLOW_ANY_MIME_FOR_ALL_USERS || (await isAdmin(ownerId));
  if (isMimeAllowed(scope, mime, anyType)) return;
  const limit = anyType ? '' : ' (binary and other unlisted formats are limited to admin-owned apps)';
  const message = `Mime type ${mime ?? '(unknown)'} is not allowed for scope ${scope}${limit}`;
  throw new AssetServiceError('ASSET_MIME_NOT_ALLOWED', message, { mime, scope });
}

async function isAdmin(userId: string): Promise<boolean> {
  try {
    return (await db.select({ role: users.role }).from(users).where(eq(users.id, userId)).get())?.role === 'admin';
  } catch {
    // A failed lookup grants nothing.
    return false;
  }
}

/** The limit is currently the same for all plans, although the message names the plan. */
export async function assertSizeAllowed(ownerId: string, size: number): Promise<void> {
  if (size <= MAX_ASSET_BYTES) return;
  // The plan only appears in the message, so a failed lookup must not hide the refusal.
  const plan = await getUserPlanCode(ownerId).catch(() => 'unknown');
  const message = `Asset exceeds per-file cap of ${MAX_ASSET_BYTES} bytes (plan: ${plan})`;
  throw new AssetServiceError('ASSET_TOO_LARGE', message, { size, max: MAX_ASSET_BYTES, plan });
}

/** `reclaimedBytes` are those of the files that the new ones replace. */
export async function assertStorageQuotaAfterAdd(
  ownerId: string,
  adding: number,
  reclaimedBytes: number,
): Promise<void> {
  try {
    await assertStorageCapAllows(ownerId, adding, { reclaimedBytes });
  } catch (error) {
    if (!(error instanceof StorageCapError)) throw error;
    const details = { current: error.usedBytes, adding, max: error.capBytes };
    throw new AssetServiceError('ASSET_QUOTA_EXCEEDED', error.message, details);
  }
}
