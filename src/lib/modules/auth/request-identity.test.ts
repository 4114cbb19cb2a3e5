/*
 * Checks how a request becomes an identity and then a user, using one stored device token and a
 * fake cookie sign-in. Requests run inside a context built by a helper, while the tests of expiry
 * and renewal call the token check directly with a chosen time. Each test starts with one user and
 * one device.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { addMs, DAY_MS, HOUR_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { rarezazDevices, users } from '#infra/db/schema.ts';
import { type RequestContext, runWithRequestContext } from '#infra/request-context.ts';
import { sha256Hex } from '#infra/sha256.ts';
import { addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { validateDeviceToken } from '../rarezaz/device-tokens.ts';
import { getCurrentUser, resolveRequestIdentity } from './request-identity.ts';

const token = `kv_${'a'.repeat(64)}`;
const start = new Date();
const expiresAt = addMs(start, DAY_MS);

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('ada', { avatarPath: 'stored', emailVerifiedAt: start });
  const device = { id: 'laptop', userId: 'ada', name: 'Laptop', tokenHash: sha256Hex(token) };
  await db.insert(rarezazDevices).values({ ...device, createdAt: start, expiresAt });
});
afterEach(() => data.close());

/**
 * Only the cookie value "good" signs anyone in, and it names bob, who has no user row.
 */
const signIn = { cookie: 'sid', userIdOf: async (token: string) => (token === 'good' ? 'bob' : null) };
const during = <T>(headers: Record<string, string>, run: () => T, context: RequestContext = {}) =>
  runWithRequestContext({ headers: new Headers(headers), signIn, ...context }, run);
const byDevice = { userId: 'ada', via: 'device' };

// The scheme matches in any case and with extra spaces. A good cookie beats the token, and a stale
// one falls through to it. Changing one character of the token changes its hash, so no device
// matches.
test.each([
  [{ authorization: `BeArEr   ${token}` }, byDevice],
  [
    { authorization: `Bearer ${token}`, cookie: 'a=1; sid=good' },
    { userId: 'bob', via: 'session' },
  ],
  [{ authorization: `Bearer ${token}`, cookie: 'sid=stale' }, byDevice],
  [{ authorization: `Basic ${token}` }, null],
  [{ authorization: `Bearer ${token.replace('a', 'b')}` }, null],
  [{}, null],
])('a request with %j is from %j', async (headers, identity) => {
  expect(await during(headers, resolveRequestIdentity)).toEqual(identity);
});

test('a device token works until the instant of its expiry, unless it is revoked', async () => {
  // Expiry is inclusive: the exact instant still passes and one millisecond later fails. A
  // successful check can extend the expiry, so the late time is tried first.
  expect(await validateDeviceToken(token, { now: addMs(expiresAt, 1) })).toBeNull();
  expect(await validateDeviceToken(token, { now: expiresAt })).toEqual({ userId: 'ada', deviceId: 'laptop' });
  await db.update(rarezazDevices).set({ revokedAt: start });
  expect(await validateDeviceToken(token, { now: start })).toBeNull();
});

test('a token is renewed hourly, and at once for a new host version', async () => {
  const long = '2'.repeat(50);
  // Each row holds the time of use, the version sent, the expected renewal time and the stored
  // version. Rows build on each other: one millisecond short of an hour renews nothing, and a
  // missing version keeps "1.0". The 50-character version is stored cut to 40, and sending it
  // again must not count as new.
  for (const [ms, hostVersion, renewedAt, stored] of [
    [0, '1.0', 0, '1.0'],
    [HOUR_MS - 1, '1.0', 0, '1.0'],
    [HOUR_MS, undefined, HOUR_MS, '1.0'],
    [HOUR_MS + 1, long, HOUR_MS + 1, long.slice(0, 40)],
    [HOUR_MS + 2, long, HOUR_MS + 1, long.slice(0, 40)],
  ] as const) {
    await validateDeviceToken(token, { hostVersion, now: addMs(start, ms) });
    expect(await db.select().from(rarezazDevices)).toMatchObject([
      { hostVersion: stored, lastUsedAt: addMs(start, renewedAt), expiresAt: addMs(start, renewedAt + 365 * DAY_MS) },
    ]);
  }
});

test('the current user is read once per request, with a public avatar URL where there is one', async () => {
  const headers = { authorization: `Bearer ${token}`, 'x-kivo-host-version': '3.1' };
  await during(headers, async () => {
    const user = await getCurrentUser();
    expect(user).toMatchObject({ emailVerified: true, authVia: 'device', avatarUrl: '/api/account/avatar/ada?v=0' });
    await db.update(users).set({ avatarUpdatedAt: new Date(5) });
    // The row has changed since the first read, so getting the same object proves that the request
    // reuses its loaded user.
    expect(await getCurrentUser()).toBe(user);
  });
  const publicAssetUrl = (key: string) => `https://cdn.test/${key}`;
  expect(await during(headers, getCurrentUser, { publicAssetUrl })).toMatchObject({
    avatarUrl: 'https://cdn.test/avatars/ada/5',
  });
  expect(await db.select().from(rarezazDevices)).toMatchObject([{ hostVersion: '3.1' }]);
  // The cookie does resolve to bob, but without a user row there is no current user.
  expect(await during({ cookie: 'sid=good' }, getCurrentUser)).toBeNull();
});
