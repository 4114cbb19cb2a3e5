// What a user is charged for a model call, in micro-credits. What the call costs the service is in pricing.ts.
import { fieldAt } from '#base/records.ts';
import { MICRO_CREDITS_PER_CREDIT, MODEL_TIERS, type ModelTier } from '#rarezaz/shared/cloud.ts';
import { nonNegativeOr, positiveOr } from '../settings/settings.ts';

export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheWriteTokens: number;
}

/** A price per million tokens of each kind. */
export interface Rate {
  readonly input: number;
  readonly output: number;
  readonly cacheWrite: number;
  readonly cacheRead: number;
}

export type TierRates = Readonly<Record<ModelTier, Rate>>;

/** An administrator's overrides. The values are unvalidated, so readers ignore the invalid ones. */
export type Overrides = Readonly<Record<string, unknown>> | undefined;

export interface Metered {
  readonly usage: TokenUsage;
  readonly creditsMicro: number;
}

interface ModelEntry {
  /** The substring that the ids of the model family contain. */
  readonly match: string;
  readonly tier: ModelTier;
  readonly rate: Rate;
}

export const DEFAULT_TIER_RATES: TierRates = {
  basic: { input: 100, output: 500, cacheWrite: 125, cacheRead: 10 },
  advanced: { input: 300, output: 1500, cacheWrite: 375, cacheRead: 30 },
  pro: { input: 700, output: 3500, cacheWrite: 875, cacheRead: 70 },
};

/** Longest `match` first, because the longest one contained in an id wins. */
const MODEL_TABLE: readonly ModelEntry[] = [
  { match: 'sonnet', tier: 'advanced', rate: DEFAULT_TIER_RATES.advanced },
  { match: 'haiku', tier: 'basic', rate: DEFAULT_TIER_RATES.basic },
  { match: 'opus', tier: 'pro', rate: { input: 1500, output: 7500, cacheWrite: 1875, cacheRead: 150 } },
];
const DEFAULT_ENTRY: ModelEntry = { match: '', tier: 'advanced', rate: DEFAULT_TIER_RATES.advanced };

export const creditsToMicro = (credits: number): number => Math.round(credits * MICRO_CREDITS_PER_CREDIT);

/** Reads a raw usage record, whose counters may be in snake case or camel case. */
export function normalizeUsage(raw: unknown): TokenUsage {
  const count = (field: string) => {
    const value = fieldAt(raw, field);
    return typeof value === 'number' && Number.isFinite(value) ? value : 0;
  };
  return {
    inputTokens: count('input_tokens') || count('inputTokens'),
    outputTokens: count('output_tokens') || count('outputTokens'),
    cacheReadTokens: count('cache_read_input_tokens') || count('cacheReadInputTokens'),
    cacheWriteTokens: count('cache_creation_input_tokens') || count('cacheCreationInputTokens'),
  };
}

export const inputContextTokens = (usage: TokenUsage): number =>
  usage.inputTokens + usage.cacheReadTokens + usage.cacheWriteTokens;

/** Daily quotas count all tokens alike. */
export const meterQuotaTokens = (usage: TokenUsage): number => inputContextTokens(usage) + usage.outputTokens;

/** The unrounded price in millionths of the rate's unit. */
export const priceMicro = (usage: TokenUsage, rate: Rate): number =>
  usage.inputTokens * rate.input +
  usage.outputTokens * rate.output +
  usage.cacheReadTokens * rate.cacheRead +
  usage.cacheWriteTokens * rate.cacheWrite;

/** `base` merged with the valid fields of `override`. */
export function overrideRate(base: Rate, override: unknown): Rate {
  const field = (name: keyof Rate) => nonNegativeOr(fieldAt(override, name), base[name]);
  return {
    input: field('input'),
    output: field('output'),
    cacheWrite: field('cacheWrite'),
    cacheRead: field('cacheRead'),
  };
}

function entryForModel(
  model: string | null | undefined,
  rateOverrides?: Overrides,
  tierOverrides?: Overrides,
): ModelEntry {
  const id = (model ?? '').toLowerCase();
  const { match, tier, rate } = MODEL_TABLE.find(entry => id.includes(entry.match)) ?? DEFAULT_ENTRY;
  return {
    match,
    tier: MODEL_TIERS.find(known => known === fieldAt(tierOverrides, match)) ?? tier,
    rate: overrideRate(rate, fieldAt(rateOverrides, match)),
  };
}

const rateForModel = (model: string | null | undefined, overrides?: Overrides): Rate =>
  entryForModel(model, overrides).rate;

export const tierForModel = (model: string | null | undefined, overrides?: Overrides): ModelTier =>
  entryForModel(model, undefined, overrides).tier;

/** Meters a call at its model family's rate. */
export const meter = (
  rawUsage: unknown,
  model: string | null | undefined,
  { markup, rateOverrides }: { readonly markup?: number; readonly rateOverrides?: Overrides } = {},
): Metered => meterAt(rateForModel(model, rateOverrides), rawUsage, markup);

export const meterByTier = (rawUsage: unknown, tier: ModelTier, rates: Partial<TierRates>, markup?: number): Metered =>
  meterAt(rates[tier] ?? DEFAULT_TIER_RATES[tier], rawUsage, markup);

function meterAt(rate: Rate, rawUsage: unknown, markup: number | undefined): Metered {
  const usage = normalizeUsage(rawUsage);
  return { usage, creditsMicro: Math.round(priceMicro(usage, rate) * positiveOr(markup, 1)) };
}
