import { afterEach, beforeEach, expect, test } from 'vitest';
import { MINUTE_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { agentLlmTokens } from '#infra/db/schema.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { consumeAgentLlmToken, mintAgentLlmToken, revokeAgentLlmToken } from './tokens.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => data.close());

const scope = {
  agentKind: 'inner',
  sessionId: 'session',
  appId: 'app',
  agentName: 'agent',
  providerId: 'main',
  maxRequests: 2,
  meterContext: null,
} as const;
const minute = (minutes: number, ms = 0) => new Date(minutes * MINUTE_MS + ms);
const rows = () => db.select().from(agentLlmTokens);

test('concurrent uses cannot overspend the budget, and the token itself is never stored', async () => {
  const { token } = await mintAgentLlmToken(scope);
  const uses = await Promise.all([1, 2, 3].map(() => consumeAgentLlmToken(token)));
  expect(uses).toEqual([{ status: 'ok', scope }, { status: 'ok', scope }, { status: 'over_quota' }]);
  expect(await rows()).toMatchObject([{ usedRequests: 2 }]);
  expect(JSON.stringify(await rows())).not.toContain(token);
  await revokeAgentLlmToken(token);
  expect(await consumeAgentLlmToken(token)).toEqual({ status: 'unknown' });
});

test.each([
  [minute(7.5), minute(15)],
  [minute(7.5, 1), minute(22.5, 1)],
  [minute(15), minute(30)],
])('a use at %j leaves the expiry at %j', async (usedAt, expiresAt) => {
  const { token } = await mintAgentLlmToken(scope, minute(0));
  expect((await consumeAgentLlmToken(token, usedAt)).status).toBe('ok');
  expect(await rows()).toMatchObject([{ expiresAt }]);
});

test('an expired token is deleted when it is presented', async () => {
  const { token } = await mintAgentLlmToken(scope, minute(0));
  expect(await consumeAgentLlmToken(token, minute(15, 1))).toEqual({ status: 'expired' });
  expect(await consumeAgentLlmToken(token, minute(15, 1))).toEqual({ status: 'unknown' });
});
