import { type ModelTier, TIER_ORDER, type TierAccess } from '#rarezaz/shared/cloud.ts';

/**
 * The preferred tier if it is usable, else the highest with free tokens left, else the highest that credits pay for.
 */
export function pickDefaultTier(rows: TierAccess['tiers'], preferred?: ModelTier | null): ModelTier {
  const stateOf = (tier: ModelTier) => rows.find(row => row.tier === tier)?.state;
  const isUsable = (tier: ModelTier) => stateOf(tier) === 'tokens' || stateOf(tier) === 'credit';
  if (preferred && isUsable(preferred)) return preferred;
  return TIER_ORDER.findLast(tier => stateOf(tier) === 'tokens') ?? TIER_ORDER.findLast(isUsable) ?? 'basic';
}
