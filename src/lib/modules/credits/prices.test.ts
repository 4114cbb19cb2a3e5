/*
 * Checks how model calls are priced: their tier and charge, the defaults for invalid settings, the
 * provider's price tiers and the cached exchange rate. Platform data is opened before each test
 * and closed after it. The exchange-rate test passes its own clock and random source, so it needs
 * no waiting.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MINUTE_MS } from '#base/durations.ts';
import { setSetting } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { getCreditsConfig } from './config.ts';
import { getCnyPerUsd } from './exchange-rate.ts';
import { meter, normalizeUsage, tierForModel } from './meter.ts';
import { parsePricingJson, pricingCostMicroUsd } from './pricing.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => data.close());

// Ids match by lower-case substring, and the first fitting entry of the model table wins: sonnet,
// then haiku, then opus. An unknown tier name such as 'platinum' is ignored.
test.each([
  ['big-OPUS-4', {}, 'pro'],
  ['opus-sonnet', {}, 'advanced'],
  ['opus-haiku', {}, 'basic'],
  ['other', {}, 'advanced'],
  ['other', { '': 'basic' }, 'basic'],
  ['haiku', { haiku: 'pro' }, 'pro'],
  ['haiku', { haiku: 'platinum' }, 'basic'],
])('the model %s with the overrides %j has the tier %s', (model, overrides, tier) => {
  expect(tierForModel(model, overrides)).toBe(tier);
});

test.each([
  [{}, 13_000],
  [{ markup: 1.5 }, 19_500],
  [{ markup: -1 }, 13_000],
  [{ rateOverrides: { haiku: { input: 0 } } }, 2000],
  [{ rateOverrides: { haiku: { input: 'cheap', output: null } } }, 13_000],
])('metering with %j costs %i micro-credits', (options, creditsMicro) => {
  // The string '120' counts as 0, and the zero `input_tokens` gives way to `inputTokens`. At haiku
  // rates that makes 110 × 100 + 2 × 500 + 8 × 125 = 13,000.
  const cached = { cache_read_input_tokens: '120', cache_creation_input_tokens: 8 };
  const usage = { input_tokens: 0, inputTokens: 110, output_tokens: 2, ...cached };
  expect(meter(usage, 'haiku', options).creditsMicro).toBe(creditsMicro);
});

test('invalid settings take their defaults, field by field', async () => {
  const defaults = await getCreditsConfig();
  await setSetting('credits.config', [1]);
  expect(await getCreditsConfig()).toEqual(defaults);
  data.sqlite.exec("UPDATE system_settings SET value = '{broken'");
  expect(await getCreditsConfig()).toEqual(defaults);

  const tierRates = { basic: { input: -5, output: 600 }, pro: 1 };
  // Zero is valid for the sign-up grant but not for the markup, and the string '5' doesn't pass as
  // a number.
  await setSetting('credits.config', { markup: 0, signupGrantCredits: 0, reserveCredits: '5', tierRates });
  expect(await getCreditsConfig()).toEqual({
    ...defaults,
    signupGrantCredits: 0,
    tierRates: { ...defaults.tierRates, basic: { input: 100, output: 600, cacheWrite: 125, cacheRead: 10 } },
  });
});

test('the whole input context chooses the price tier, and the last tier has no bound', () => {
  const tier = (maxInputTokens: number, input: number) => ({
    maxInputTokens,
    input,
    output: 0,
    cacheRead: 0,
    cacheWrite: 0,
  });
  // The tiers are given out of order; parsing sorts them and drops the bound of 200. A context of
  // 10 + 90 = 100 tokens still fits the first tier, while 101 moves the 10 input tokens to the
  // price of 3.
  const pricing = parsePricingJson(JSON.stringify({ currency: 'usd', tiers: [tier(200, 3), tier(100, 1)] }));
  const cost = (cached: number) =>
    pricing && pricingCostMicroUsd(normalizeUsage({ input_tokens: 10, cache_read_input_tokens: cached }), pricing);
  expect([cost(90), cost(91), cost(5000)]).toEqual([10, 30, 30]);
  expect(pricing?.tiers.map(tier => tier.maxInputTokens)).toEqual([100, null]);
});

test('the exchange rate is cached for 15 minutes plus jitter', async () => {
  // Any rate that other test files have read has expired by then.
  const start = Date.now() + 60 * MINUTE_MS;
  // A random value of 0.5 adds 1.5 minutes of jitter, so the entry is stale at exactly 16.5
  // minutes, when the invalid -1 gives the default.
  const rateAt = (minutes: number) => getCnyPerUsd(new Date(start + minutes * MINUTE_MS), () => 0.5);
  await setSetting('billing.cnyPerUsd', '8');
  expect(await rateAt(0)).toBe(8);
  await setSetting('billing.cnyPerUsd', -1);
  expect([await rateAt(16.4), await rateAt(16.5)]).toEqual([8, 7.2]);
});
