/*
 * Checks the gate that runs before a turn: null lets the turn start, while a refusal is a 402
 * reply plus one analytics event. Each case uses a new database, and a fake server takes the place
 * of the analytics host through environment variables, which are reset afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runWithRequestContext } from '#infra/request-context.ts';
import { debit } from '#modules/credits/balances.ts';
import { PUBLIC_POOL } from '#modules/credits/ledger.ts';
import { jsonReply, startUpstream } from '#test/fakes/upstream.ts';
import { setSetting } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { creditPreflightResponse } from './credit-gate.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => {
  data.close();
  vi.unstubAllEnvs();
});

const ada = { kind: 'user', id: 'ada' } as const;
const turn = { model: 'haiku', planCode: null, reason: 'inner', surface: 'runner', appId: 'app' } as const;

test('a turn that can be paid for passes', async () => {
  expect(await creditPreflightResponse(ada, turn)).toBeNull();
});

// The first two cases differ only in `sponsored`, which picks the creator's message over that of
// the owner's kind. A user's event is filed under the user's id, one of the shared pool under the
// guest id from the cookie.
test.each([
  { owner: ada, sponsored: false, code: 'insufficient_credits', says: 'Your daily', person: 'ada' },
  { owner: ada, sponsored: true, code: 'creator_quota_exhausted', says: 'The creator', person: 'ada' },
  { owner: PUBLIC_POOL, sponsored: false, code: 'public_quota_exhausted', says: 'The shared', person: 'guest-7' },
])('a refused turn is answered with $code and reported', async ({ owner, sponsored, code, says, person }) => {
  const analytics = await startUpstream(jsonReply({}));
  vi.stubEnv('KIVO_ANALYTICS_HOST', analytics.url);
  vi.stubEnv('KIVO_ANALYTICS_KEY', 'project');
  // With both grants at zero, the debit of 500,000 micro-credits alone sets the balance: -0.5
  // credits.
  await setSetting('credits.config', { signupGrantCredits: 0, publicPoolCredits: 0 });
  await debit({ owner, reason: 'inner', rawUsage: {}, creditsMicroOverride: 500_000 });

  // The first cookie's name ends in the wanted one, so a search for the bare name would find guest
  // "1".
  const headers = new Headers({ cookie: 'not_kivo_guest_id=1; kivo_guest_id=guest-7' });
  const reply = await runWithRequestContext({ headers }, () => creditPreflightResponse(owner, { ...turn, sponsored }));
  expect(reply?.status).toBe(402);
  const requiresLogin = owner === PUBLIC_POOL;
  expect(await reply?.json()).toEqual({ error: expect.stringContaining(says), code, requiresLogin, balance: -0.5 });
  // The gate does not wait for the capture, so the event may arrive after the reply.
  await expect.poll(() => analytics.requests).toMatchObject([{ method: 'POST', url: '/i/v0/e/' }]);
  expect(analytics.bodies()[0]).toMatchObject({
    api_key: 'project',
    event: 'credits_exhausted',
    distinct_id: person,
    properties: { surface: 'runner', ownerKind: owner.kind, wasSponsoredCreator: sponsored, balance: -0.5 },
  });
});
