// What a model call really costs the service, by the provider's price list.
import { z } from 'zod';
import { parseJson } from '#base/records.ts';
import type { agentProviders } from '#infra/db/schema.ts';
import { positiveOr } from '../settings/settings.ts';
import { DEFAULT_CNY_PER_USD } from './exchange-rate.ts';
import { inputContextTokens, priceMicro, type Rate, type TokenUsage } from './meter.ts';

const currency = z.enum(['usd', 'cny']);
const price = z.number().nonnegative();

const PricingTierSchema = z.object({
  /** The largest input context that the tier applies to; null for no bound. */
  maxInputTokens: z.int().positive().nullable(),
  input: price,
  cacheRead: price,
  cacheWrite: price,
  output: price,
});

const PricingModelSchema = z.object({ currency, tiers: z.array(PricingTierSchema).min(1).max(8) });

/** The fee of a flat-price provider subscription. */
export const SubscriptionConfigSchema = z.object({ currency, amount: price, period: z.literal('monthly') });

type PricingTier = z.infer<typeof PricingTierSchema>;
export type PricingModel = z.infer<typeof PricingModelSchema>;

export function parsePricingJson(text: string | null): PricingModel | null {
  const { data } = PricingModelSchema.safeParse(parseJson(text));
  return data ? normalizePricingModel(data) : null;
}

export const flatPricing = (currency: PricingModel['currency'], prices: Rate): PricingModel =>
  normalizePricingModel({ currency, tiers: [{ maxInputTokens: null, ...prices }] });

/** The price list of a provider row without a valid `pricing`. */
export const legacyUsdPricing = (row: typeof agentProviders.$inferSelect): PricingModel =>
  flatPricing('usd', {
    input: row.priceInput,
    output: row.priceOutput,
    cacheRead: row.priceCacheRead,
    cacheWrite: row.priceCacheWrite,
  });

/** Sorts the tiers by bound and removes the last one's bound, so that every call has a tier. */
function normalizePricingModel({ currency, tiers }: PricingModel): PricingModel {
  const bound = (tier: PricingTier) => tier.maxInputTokens ?? Number.MAX_VALUE;
  const sorted = tiers.toSorted((a, b) => bound(a) - bound(b));
  return {
    currency,
    tiers: sorted.map((tier, index) => ({
      ...mapPrices(tier, price => positiveOr(price, 0)),
      maxInputTokens: index === sorted.length - 1 ? null : tier.maxInputTokens,
    })),
  };
}

export function pricingToUsd(model: PricingModel, cnyPerUsd: number): PricingModel {
  if (model.currency === 'usd') return model;
  const rate = positiveOr(cnyPerUsd, DEFAULT_CNY_PER_USD);
  return { currency: 'usd', tiers: model.tiers.map(tier => mapPrices(tier, price => price / rate)) };
}

const mapPrices = (tier: PricingTier, convert: (price: number) => number): PricingTier => ({
  maxInputTokens: tier.maxInputTokens,
  input: convert(tier.input),
  cacheRead: convert(tier.cacheRead),
  cacheWrite: convert(tier.cacheWrite),
  output: convert(tier.output),
});

const selectTier = ({ tiers }: PricingModel, contextTokens: number): PricingTier | undefined =>
  tiers.find(({ maxInputTokens }) => maxInputTokens === null || contextTokens <= maxInputTokens) ?? tiers.at(-1);

/** `pricing` must be in US dollars. */
export function pricingCostMicroUsd(usage: TokenUsage, pricing: PricingModel): number {
  const tier = selectTier(pricing, inputContextTokens(usage));
  return tier ? Math.round(priceMicro(usage, tier)) : 0;
}
