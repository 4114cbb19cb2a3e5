// Enforces the plan's storage cap. It is checked before each write; no space is reserved.
import { and, eq, isNull, sum } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { files } from '#infra/db/schema.ts';
import { markExpected } from '#infra/errors.ts';
import { type Cap, planFromCode } from './plans.ts';
import { getUserPlanCode } from './user-plan.ts';

export class StorageCapError extends Error {
  readonly code = 'storage_cap_exceeded';
  readonly usedBytes: number;
  readonly capBytes: number;
  readonly addingBytes: number;

  constructor(usedBytes: number, capBytes: number, addingBytes: number) {
    const adding = addingBytes > 0 ? ` (adding ${formatStorageMB(addingBytes)} more would exceed the cap)` : '';
    super(
      `Plan limit reached: this account hosts ${formatStorageMB(usedBytes)} of app files and its plan allows ` +
        `${formatStorageMB(capBytes)} in total${adding}. ` +
        "Upgrade the plan or delete files/assets from this account's apps to free space.",
    );
    this.name = 'StorageCapError';
    this.usedBytes = usedBytes;
    this.capBytes = capBytes;
    this.addingBytes = addingBytes;
    markExpected(this);
  }
}

export function formatStorageMB(bytes: number): string {
  const megabytes = bytes / (1024 * 1024);
  return `${Number.isInteger(megabytes) ? megabytes : megabytes.toFixed(1)} MB`;
}

/** The bytes of an owner's files, without deleted and replaced ones. */
export async function getStorageUsageBytes(ownerId: string): Promise<number> {
  const counted = and(eq(files.ownerId, ownerId), isNull(files.deletedAt), isNull(files.supersededAt));
  const total = await db
    .select({ bytes: sum(files.size) })
    .from(files)
    .where(counted)
    .get();
  return Number(total?.bytes ?? 0);
}

export const storageCapExceeded = (usedBytes: number, cap: Cap, addingBytes: number): boolean =>
  cap !== 'unlimited' && usedBytes + addingBytes > cap;

const capOf = async (ownerId: string): Promise<Cap> =>
  planFromCode(await getUserPlanCode(ownerId)).features.storageCapBytes;

/** Throws a `StorageCapError` unless the owner may add so many bytes. `reclaimedBytes` are freed by the same write. */
export async function assertStorageCapAllows(
  ownerId: string,
  addingBytes: number,
  { reclaimedBytes = 0 }: { reclaimedBytes?: number } = {},
): Promise<void> {
  const cap = await capOf(ownerId);
  if (cap === 'unlimited') return;
  const used = Math.max(0, (await getStorageUsageBytes(ownerId)) - reclaimedBytes);
  if (storageCapExceeded(used, cap, addingBytes)) throw new StorageCapError(used, cap, addingBytes);
}

/** For writes whose size isn't known in advance: throws once the cap is reached. */
export async function assertStorageNotFull(ownerId: string): Promise<void> {
  const cap = await capOf(ownerId);
  if (cap === 'unlimited') return;
  const used = await getStorageUsageBytes(ownerId);
  if (used >= cap) throw new StorageCapError(used, cap, 0);
}
