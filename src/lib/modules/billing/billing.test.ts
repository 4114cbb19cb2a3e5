/*
 * Checks which plan an account has at a fixed moment and how much storage that plan allows. Plan
 * periods and files are inserted directly, with times given relative to the frozen clock, and the
 * billing functions are then asked for their verdict. The storage test ends by adding a paid
 * period, which ties the two parts together.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { files, planPeriods, users } from '#infra/db/schema.ts';
import { isExpectedError } from '#infra/errors.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { planFromCode } from './plans.ts';
import { assertStorageCapAllows, assertStorageNotFull, getStorageUsageBytes } from './storage-cap.ts';
import { getActivePlanPeriod, getUserPlanCode } from './user-plan.ts';

const MiB = 1024 * 1024;
const now = Date.UTC(2026, 0, 15);

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  // Only Date is faked, so real timers keep working for asynchronous code while the time stands
  // still.
  vi.useFakeTimers({ toFake: ['Date'], now });
  data = openPlatformData();
  await addUser('u');
  await addApp('app', 'u');
});
afterEach(() => {
  vi.useRealTimers();
  data.close();
});

type Period = Partial<typeof planPeriods.$inferInsert>;
/**
 * Shared by periods and files and not reset between tests, so ids and dedupe keys stay distinct.
 */
let made = 0;
const addPeriod = (plan: 'pro' | 'max', start: number, end: number, values: Period = {}) =>
  db.insert(planPeriods).values({
    id: `${++made}`,
    userId: 'u',
    plan,
    provider: 'p',
    dedupeKey: `${made}`,
    periodStart: new Date(now + start),
    periodEnd: new Date(now + end),
    createdAt: new Date(made),
    ...values,
  });

test('a paid plan holds from its start until just before its end', async () => {
  expect(await getUserPlanCode('nobody')).toBe('free');
  // A plan column set by the provider grants nothing by itself. The three periods below don't
  // count either: one ends exactly now, one starts a millisecond later and one is refunded.
  await db.update(users).set({ plan: 'max', planSource: 'provider' });
  await addPeriod('max', -10, 0);
  await addPeriod('max', 1, 10);
  await addPeriod('max', -10, 10, { status: 'refunded' });
  expect(await getUserPlanCode('u')).toBe('free');
  await addPeriod('pro', 0, 1);
  expect(await getUserPlanCode('u')).toBe('pro');
  // The period with the latest start wins, not the higher plan: pro started at 0 and this one at
  // -1.
  await addPeriod('max', -1, 10);
  expect(await getUserPlanCode('u')).toBe('pro');
  await addPeriod('max', 0, 5);
  expect(await getActivePlanPeriod('u')).toEqual({
    plan: 'max',
    periodStart: new Date(now),
    periodEnd: new Date(now + 5),
  });
  // A plan set by an admin overrides the max period that is still active.
  await db.update(users).set({ plan: 'pro', planSource: 'admin' });
  expect(await getUserPlanCode('u')).toBe('pro');
  // "constructor" is a property that plain objects inherit, so it must fall back to free like any
  // unknown code.
  expect([planFromCode('pro').code, planFromCode('gold').code, planFromCode('constructor').code]).toEqual([
    'pro',
    'free',
    'free',
  ]);
});

const addFile = (size: number, values: Partial<typeof files.$inferInsert> = {}) =>
  db.insert(files).values({
    id: `${++made}`,
    ownerId: 'u',
    appId: 'app',
    name: 'f',
    path: 'p',
    size,
    createdAt: new Date(0),
    ...values,
  });

test('a free account fills its storage to the byte', async () => {
  expect(await getStorageUsageBytes('u')).toBe(0);
  await addFile(49.5 * MiB);
  // Deleted and superseded files don't count, so usage stays at 49.5 MiB and the next half MiB
  // lands exactly on the cap of 50.
  await addFile(MiB, { deletedAt: new Date(0) });
  await addFile(MiB, { supersededAt: new Date(0) });
  await assertStorageCapAllows('u', MiB / 2);
  const refusal = await assertStorageCapAllows('u', MiB).catch((error: unknown) => error);
  expect(isExpectedError(refusal)).toBe(true);
  expect(refusal).toMatchObject({
    message:
      'Plan limit reached: this account hosts 49.5 MB of app files and its plan allows 50 MB in total (adding 1 MB ' +
      "more would exceed the cap). Upgrade the plan or delete files/assets from this account's apps to free space.",
    code: 'storage_cap_exceeded',
    usedBytes: 49.5 * MiB,
    capBytes: 50 * MiB,
    addingBytes: MiB,
  });
  // Space about to be freed is offset first: 49.5 + 1 - 0.5 gives exactly 50.
  await assertStorageCapAllows('u', MiB, { reclaimedBytes: MiB / 2 });
  await assertStorageCapAllows('u', 50 * MiB, { reclaimedBytes: 99 * MiB });
  await assertStorageNotFull('u');
  await addFile(MiB / 2);
  // At 50 of 50 MiB, adding nothing still passes, while the check for a full account refuses.
  await assertStorageCapAllows('u', 0);
  await expect(assertStorageNotFull('u')).rejects.toThrow(
    'hosts 50 MB of app files and its plan allows 50 MB in total. Upgrade',
  );
  await addPeriod('pro', 0, 1);
  await assertStorageCapAllows('u', 1000 * MiB);
  await assertStorageNotFull('u');
});
