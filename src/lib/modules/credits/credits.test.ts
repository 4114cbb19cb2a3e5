/*
 * Tests credit balances, expiring grants and the charging of turns against platform data that is
 * opened before each test and closed after it. The time is passed in as a day number, so refills
 * and expiries come due by reading at a later day. Many expected numbers follow from defaults: 500
 * welcome credits for 60 days, a pool of 200 credits, and 50,000 basic tokens a day on the free
 * plan. SQLite triggers that abort ledger inserts stand for failures in the middle of a
 * transaction.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { DAY_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { creditBalances, creditGrants, dailyQuotaBalances } from '#infra/db/schema.ts';
import { readCharges, readLedger, setSetting } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { seededRandom } from '#test/support/seeded-random.ts';
import { applyPublicPoolReset, debit, ensureBalanceMicro } from './balances.ts';
import { grantExpiringCredits, maybeSettleExpiredGrants } from './grants.ts';
import { type CreditOwner, PUBLIC_POOL } from './ledger.ts';
import { flatPricing } from './pricing.ts';
import { type Charge, chargeTurn, preflightTurn, type Turn } from './turns.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => data.close());

/**
 * Amounts are stored in millionths of a credit; the helpers below convert, so that the tests can
 * speak in credits.
 */
const CREDIT = 1_000_000;
const ada: CreditOwner = { kind: 'user', id: 'ada' };
/**
 * Counted from the Unix epoch, so day(0) has the timestamp 0. The expiry test relies on that.
 */
const day = (days: number) => new Date(days * DAY_MS);

/**
 * Not a passive read: it opens a missing balance and settles a due refill or expiry, so the tests
 * also use it as a step.
 */
const balance = async (owner: CreditOwner, days: number) =>
  (await ensureBalanceMicro(owner, { now: day(days) })) / CREDIT;
/**
 * The override replaces the metered price, so the usage can stay empty. An amount of 0 returns
 * early and writes nothing.
 */
const spend = (owner: CreditOwner, credits: number, days: number) =>
  debit({ owner, reason: 'inner', rawUsage: {}, creditsMicroOverride: credits * CREDIT }, { now: day(days) });
const grant = (owner: CreditOwner, credits: number, from: number, until: number) =>
  grantExpiringCredits(
    { owner, amountMicro: credits * CREDIT, expiresAt: day(until), source: 'promo', reason: 'grant' },
    day(from),
  );
/** Each row as its reason, amount and resulting balance, in credits. */
const movements = async () =>
  (await readLedger()).map(
    row => `${row.reason} ${row.creditsMicro / CREDIT} ${(row.balanceAfterMicro ?? 0) / CREDIT}`,
  );

describe('balances', () => {
  test('concurrent first calls open one balance with one welcome grant', async () => {
    // Both calls may find no row. The losing insert does nothing on conflict, and the grant that
    // follows it is conditional on that insert, so 500 isn't granted twice.
    expect(await Promise.all([balance(ada, 0), balance(ada, 0)])).toEqual([500, 500]);
    expect(await movements()).toEqual(['signup 500 500']);
    expect(await db.select().from(creditGrants)).toMatchObject([{ source: 'welcome', expiresAt: day(60) }]);
  });

  test.each([
    [150, ['public-seed 150 200']],
    [210, ['public-seed 210 200']],
    [0, []],
  ])('a pool that spent %i credits is refilled once after its window', async (spent, refill) => {
    await balance(PUBLIC_POOL, 0);
    await spend(PUBLIC_POOL, spent, 0.5);
    const before = await movements();
    // The window opened on day 0 still has time left. After spending 210 the pool stands at -10,
    // since a debit may overdraw it.
    expect(await balance(PUBLIC_POOL, 0.99)).toBe(200 - spent);
    // A reset time equal to now is already due. The refill is booked as the difference, 200 -
    // (-10) = 210; an untouched pool restarts its window without a ledger row.
    expect(await Promise.all([balance(PUBLIC_POOL, 1), balance(PUBLIC_POOL, 1)])).toEqual([200, 200]);
    expect(await movements()).toEqual([...before, ...refill]);
  });

  test('only a forced reset refills the pool early', async () => {
    await balance(PUBLIC_POOL, 0);
    const reset = { targetMicro: 50 * CREDIT, now: day(0.5) };
    expect(await applyPublicPoolReset({ ...reset, mode: 'stale' })).toBeNull();
    expect(await applyPublicPoolReset({ ...reset, mode: 'force' })).toBe(50 * CREDIT);
    // The forced reset on day 0.5 also restarted the window, which now ends on day 1.5. Otherwise
    // day 1.2 would show a refill to 200.
    expect(await balance(PUBLIC_POOL, 1.2)).toBe(50);
    expect(await movements()).toEqual(['public-seed 200 200', 'public-seed -150 50']);
  });

  // All cases start from the 500 welcome credits. In the first, the 80 spent at the moment of
  // issue don't count as consumed, the later 120 do. That leaves 380 unconsumed, but the balance
  // holds only 300, so 300 are taken back. In the third the balance is already negative and
  // nothing is taken.
  test.each([
    { atIssue: 80, atExpiry: 120, consumed: 120, clawback: 300, left: 0 },
    { atIssue: 0, atExpiry: 120, consumed: 120, clawback: 380, left: 0 },
    { atIssue: 600, atExpiry: 0, consumed: 0, clawback: 0, left: -100 },
  ])('an expired grant is settled once: %j', async ({ atIssue, atExpiry, consumed, clawback, left }) => {
    await balance(ada, 0);
    await spend(ada, atIssue, 0);
    await spend(ada, atExpiry, 59);
    // Moves the later debit to the exact instant of expiry, to show that it still counts as
    // consumed. Rows from day 0 have the timestamp 0 and stay put.
    data.sqlite.exec(`UPDATE credit_ledger SET created_at = ${60 * DAY_MS} WHERE created_at > 0`);
    // Two settlements race; the flattened result must hold a single entry, so the other one
    // reports nothing.
    const settled = await Promise.all([1, 2].map(() => maybeSettleExpiredGrants(ada, day(60))));
    expect(settled.flat()).toMatchObject([{ consumedMicro: consumed * CREDIT, clawbackMicro: clawback * CREDIT }]);
    expect(await db.select().from(creditBalances)).toMatchObject([
      { balanceMicro: left * CREDIT, earliestGrantExpiresAt: null },
    ]);
    expect((await movements()).filter(row => row.startsWith('expire'))).toEqual(
      clawback ? [`expire -${clawback} 0`] : [],
    );
  });

  test('a grant needs a balance and a positive amount, and the earliest expiry is settled first', async () => {
    await expect(grant(ada, 1, 0, 1)).rejects.toThrow('balance row missing');
    await balance(ada, 0);
    // This is 0.4 of a micro-credit: above zero as passed, but less than the smallest unit that
    // can be booked.
    await expect(grant(ada, 4e-7, 0, 1)).rejects.toThrow('must be positive');
    await grant(ada, 30, 0, 2);
    await grant(ada, 7, 0, 90);
    // Day 1 has 500 + 30 + 7 = 537. On day 2 the unspent 30 expire, although a grant with a later
    // expiry was added after them.
    expect([await balance(ada, 1), await balance(ada, 2)]).toEqual([537, 507]);
  });

  test('a failure in the middle of a movement changes nothing, so that it can be repeated', async () => {
    const snapshot = () => Promise.all([db.select().from(creditBalances), db.select().from(creditGrants)]);
    await balance(PUBLIC_POOL, 0);
    await spend(PUBLIC_POOL, 1, 0);
    // The order matters: the debit and the grant build on the balance that the first move opens,
    // and the expiry on day 60 settles what they left.
    const moves = [() => balance(ada, 0), () => spend(ada, 1, 1), () => grant(ada, 1, 1, 99)];
    for (const move of [...moves, () => balance(ada, 60), () => balance(PUBLIC_POOL, 1)]) {
      const before = await snapshot();
      data.sqlite.exec(
        "CREATE TRIGGER fail BEFORE INSERT ON credit_ledger BEGIN SELECT RAISE(ABORT, 'disk full'); END",
      );
      await expect(move()).rejects.toThrow();
      // Some moves change the balance before they reach the ledger insert, so equality here proves
      // that the whole transaction was rolled back.
      expect(await snapshot()).toEqual(before);
      data.sqlite.exec('DROP TRIGGER fail');
      await move();
    }
    // The first two rows are the pool's seed and debit from the setup. The expiry takes 499
    // because one welcome credit was spent, and leaves the 1 granted until day 99.
    expect((await movements()).slice(2)).toEqual([
      'signup 500 500',
      'inner -1 499',
      'grant 1 500',
      'expire -499 1',
      'public-seed 1 200',
    ]);
  });

  test.each([1, 2, 3])(
    'after random concurrent movements each balance is the sum of its ledger (seed %i)',
    async seed => {
      const random = seededRandom(seed);
      const owners = [ada, { kind: 'user', id: 'bob' } as const, PUBLIC_POOL];
      const move = async (days: number) => {
        const owner = owners[random(owners.length)] ?? ada;
        // Staggered, so that the movements interleave at different steps.
        for (let ticks = random(60); ticks > 0; ticks--) await null;
        if (random(3) > 0) {
          const charge = {
            owner,
            reason: 'inner',
            model: 'm',
            planCode: 'free',
            rawUsage: { output_tokens: random(60_000) },
          } as const;
          return chargeTurn(charge, { now: day(days) });
        }
        // A grant fails without a balance row, and this owner may not have one yet.
        await balance(owner, days);
        // Short lifetimes make many grants expire during the run, which the clawback checks below
        // depend on.
        return grant(owner, 1 + random(900), days, days + 1 + random(5));
      };
      // Twelve movements at once on each of 24 days, 0 to 69, which also passes the expiry of
      // welcome grants on day 60.
      for (let days = 0; days < 70; days += 3) await Promise.all(Array.from({ length: 12 }, () => move(days)));

      const ledger = await readLedger();
      const running = new Map<string, number>();
      for (const { ownerId, creditsMicro, balanceAfterMicro, bucket } of ledger) {
        running.set(ownerId, (running.get(ownerId) ?? 0) + creditsMicro);
        // Quota rows move no credits and store no balance, so only credit rows can be compared
        // with the running sum.
        if (bucket === 'credit') expect(balanceAfterMicro).toBe(running.get(ownerId));
      }
      expect(new Map((await db.select().from(creditBalances)).map(row => [row.ownerId, row.balanceMicro]))).toEqual(
        running,
      );
      const clawbacks = (await db.select().from(creditGrants)).filter(row => row.clawedBackMicro);
      // Guards against a run in which hardly anything expired and the next check would prove
      // little.
      expect(clawbacks.length).toBeGreaterThan(5);
      expect(ledger.filter(row => row.reason === 'expire')).toHaveLength(clawbacks.length);
    },
  );
});

describe('turns', () => {
  const turn: Turn = { owner: ada, reason: 'builder', model: 'haiku', planCode: 'free' };
  // One micro-dollar per input or output token, so the 30,000 tokens below cost 30,000.
  const realCostPricing = flatPricing('usd', { input: 1, output: 1, cacheRead: 0, cacheWrite: 0 });
  const rawUsage = { input_tokens: 20_000, output_tokens: 10_000 };
  const charge = (values: Partial<Charge> = {}, days = 0) =>
    chargeTurn(
      { ...turn, rawUsage, realCostPricing, viewer: { kind: 'guest', id: 'g' }, ...values },
      { now: day(days) },
    );
  const preflight = (values: Partial<Turn> = {}, days = 0) => preflightTurn({ ...turn, ...values }, { now: day(days) });

  // Each call uses 30,000 tokens of a 50,000 bucket. The second finds 20,000 and pays for the
  // other 10,000, a third of the full 7 credits: 2,333,333 micro-credits. The third pays all 7,
  // and the fourth meets a refilled bucket on day 1.
  test('calls drain the bucket, spill over, then cost credits until the window ends', async () => {
    const results = [await charge(), await charge(), await charge({}, 0.99), await charge({}, 1)];
    const [, spill] = results;
    expect(spill).toMatchObject({ quotaTokens: 20_000, creditsMicro: 2_333_333, modelTier: 'basic' });
    const quota = { bucket: 'quota-basic', creditsMicro: 0, balanceAfterMicro: null, viewerId: null };
    // A call that spills over writes two rows with one turnId. The cost stands only on the credit
    // row, so a sum over the rows counts it once.
    expect(await readCharges()).toMatchObject([
      { ...quota, quotaTokens: 30_000, costMicroUsd: 30_000 },
      { ...quota, quotaTokens: 20_000, costMicroUsd: null, turnId: spill?.turnId, inputTokens: 20_000 },
      { bucket: 'credit', creditsMicro: -2_333_333, costMicroUsd: 30_000, turnId: spill?.turnId, viewerId: 'g' },
      { bucket: 'credit', creditsMicro: -7 * CREDIT },
      { ...quota, quotaTokens: 30_000 },
    ]);
  });

  test('a call that spills over is charged whole or not at all', async () => {
    await charge();
    const quota = () => db.select().from(dailyQuotaBalances);
    const before = await quota();
    // Only negative amounts fail, so the quota row, which books 0 credits, gets through and the
    // bucket's change has to be undone.
    data.sqlite.exec(
      "CREATE TRIGGER fail BEFORE INSERT ON credit_ledger WHEN new.credits_micro < 0 BEGIN SELECT RAISE(ABORT, 'full'); END",
    );
    await expect(charge()).rejects.toThrow();
    expect(await quota()).toEqual(before);
    data.sqlite.exec('DROP TRIGGER fail');
    expect(await charge()).toMatchObject({ quotaTokens: 20_000, creditsMicro: 2_333_333 });
    // One row from the first call and two from the repeated one; the failed attempt left none.
    expect(await readCharges()).toHaveLength(3);
  });

  test('inner calls take the cheapest bucket with tokens, then credits at the basic rate', async () => {
    // Each bucket holds exactly one call, so each charge moves the choice on. The advanced tier
    // isn't overridden and keeps the plan's 0, which counts as having no bucket.
    await setSetting('credits.config', { dailyQuotaOverrides: { free: { basic: 30_000, pro: 30_000 } } });
    for (const [modelTier, source] of [
      ['basic', 'tier'],
      ['pro', 'tier'],
      ['basic', 'credit'],
    ]) {
      // The preflight has to name the tier that the following charge uses, without taking tokens
      // itself.
      expect(await preflight({ reason: 'inner', model: 'opus' })).toMatchObject({ ok: true, modelTier, source });
      expect(await charge({ reason: 'inner', model: 'opus' })).toMatchObject({ modelTier });
    }
  });

  test.each([
    [{ sponsored: true, reason: 'inner' }, 7],
    [{ owner: PUBLIC_POOL, reason: 'inner' }, 7],
    [{ planCode: null }, 7],
    [{ model: 'sonnet' }, 21],
    [{ reason: 'ulvo' }, 0],
  ] as const)('%j touches no bucket and costs %i credits', async (values, credits) => {
    expect(await charge(values)).toMatchObject({ quotaTokens: 0, creditsMicro: credits * CREDIT });
    expect(await readCharges()).toMatchObject([{ bucket: 'credit', costMicroUsd: 30_000 }]);
    // Not even an empty bucket is created: without a plan code or an allowance, tokensLeft returns
    // 0 before it touches the table.
    expect(await db.select().from(dailyQuotaBalances)).toEqual([]);
  });

  test('a call without usage writes nothing', async () => {
    expect(await charge({ rawUsage: {} })).toBeNull();
    // The balance isn't opened either, or a signup row would show up here.
    expect(await readLedger()).toEqual([]);
  });

  // The first expiry would lie beyond what a Date can hold, so it is cut to 36,500 days. A balance
  // must exceed the reserve: 500 against 500 is refused, while 499.999999 leaves one micro-credit
  // to spare. The invalid quota 'many' falls back to the plan's number, and the unknown plan
  // 'gold' counts as free.
  test.each([
    [{ signupGrantExpiryDays: 1e9 }, {}, { ok: true, creditBalanceMicro: 500 * CREDIT }],
    [{ signupGrantCredits: 0 }, {}, { ok: true, source: 'tier', tierRemaining: 50_000 }],
    [{ signupGrantCredits: 0 }, { sponsored: true }, { ok: false, source: 'credit', tierRemaining: 0 }],
    [{ reserveCredits: 500, dailyQuotaOverrides: { free: { basic: 0 } } }, {}, { ok: false }],
    [{ reserveCredits: 499.999999 }, { model: 'sonnet' }, { ok: true, source: 'credit', modelTier: 'advanced' }],
    [{ dailyQuotaOverrides: { free: { basic: 'many' } } }, { planCode: 'gold' }, { tierRemaining: 50_000 }],
  ])('with the settings %j, the preflight of %j gives %j', async (config, values, result) => {
    await setSetting('credits.config', config);
    expect(await preflight(values)).toMatchObject(result);
  });
});
