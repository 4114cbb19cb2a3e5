import type { ModelTier, TierAccess } from '#rarezaz/shared/cloud.ts';

/** The tiers that the user can pick, lowest first. */
export const TIER_ORDER = ['basic', 'pro'] as const satisfies readonly ModelTier[];

/** The preferred tier if it is usable, else the highest with free tokens left, else the highest that credits pay for. */
export function pickDefaultTier(rows: TierAccess['tiers'], preferred?: ModelTier | null): ModelTier {
  const stateOf = (tier: ModelTier) => rows.find(row => row.tier === tier)?.state;
  const isUsable = (tier: ModelTier) => stateOf(tier) === 'tokens' || stateOf(tier) === 'credit';
  if (preferred && isUsable(preferred)) return preferred;
  return TIER_ORDER.findLast(tier => stateOf(tier) === 'tokens') ?? TIER_ORDER.findLast(isUsable) ?? 'basic';
}
