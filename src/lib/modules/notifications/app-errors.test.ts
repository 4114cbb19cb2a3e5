/*
 * Tests that repeated app errors collapse into one notification, and which errors raise none.
 * `failAt` sets the clock to a number of seconds after a fixed start, reports an error and returns
 * the first stored notification. The throttle's memory lives in the module and outlasts a test, so
 * each test needs app ids of its own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { userNotifications } from '#infra/db/schema.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { notifyAppError, snippet } from './app-errors.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  // Only `Date` is faked; real timers keep running for everything else.
  vi.useFakeTimers({ toFake: ['Date'] });
  await addUser('ada');
});
afterEach(() => {
  vi.useRealTimers();
  data.close();
});

const start = Date.UTC(2026, 0, 1);
async function failAt(seconds: number, appId: string, error = 'broken') {
  vi.setSystemTime(start + seconds * 1000);
  await notifyAppError({ ownerId: 'ada', appId, operation: 'shop.order', error });
  return db.select().from(userNotifications).get();
}

test('app errors are counted in one notification until it is read, throttled to one per 30 seconds', async () => {
  await addApp('shop', 'ada');
  await failAt(0, 'shop', 'first');
  // 10 seconds after the first error this one is dropped, so the count and the text stay; 31
  // seconds are past the limit.
  expect(await failAt(10, 'shop')).toMatchObject({ count: 1, data: { error: 'first' } });
  expect(await failAt(31, 'shop', 'third')).toMatchObject({
    count: 2,
    data: { error: 'third' },
    firstEventAt: new Date(start),
    lastEventAt: new Date(start + 31_000),
  });

  await db.update(userNotifications).set({ readAt: new Date() });
  const again = new Date(start + 90_000);
  expect(await failAt(90, 'shop')).toMatchObject({ count: 1, firstEventAt: again, readAt: null });
});

test('scratch and unknown apps raise no notification, and a database error is not thrown', async () => {
  await addApp('trial', 'ada', { slug: 'ulvo-scratch-1' });
  expect(await failAt(0, 'trial')).toBeUndefined();
  expect(await failAt(0, 'unknown')).toBeUndefined();
  const log = vi.spyOn(console, 'error').mockReturnValue();
  // The app lookup still works without this table, so the failure comes from the insert. `closed`
  // has not failed before and so is not throttled.
  data.sqlite.exec('DROP TABLE user_notifications');
  await addApp('closed', 'ada');
  await notifyAppError({ ownerId: 'ada', appId: 'closed', operation: 'shop.order' });
  expect(log.mock.calls[0]?.[0]).toBe('[notifications] pushNotification failed');
});

test('an error text is truncated to one line of 300 characters', () => {
  expect(snippet(' a\n\t b ')).toBe('a b');
  expect(snippet('x'.repeat(300))).toBe('x'.repeat(300));
  expect(snippet('x'.repeat(301))).toBe(`${'x'.repeat(300)}…`);
});
