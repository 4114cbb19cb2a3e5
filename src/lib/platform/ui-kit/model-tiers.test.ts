/*
 * Checks the order of fallbacks, from the preference through free tokens and credits to `basic`.
 * `advanced` is expected only when preferred: even with tokens left, it isn't picked by default.
 */
import { expect, test } from 'vitest';
import { MODEL_TIERS } from '#rarezaz/shared/cloud.ts';
import { pickDefaultTier } from './model-tiers.ts';

test.each([
  [{ basic: 'credit', pro: 'credit' }, null, 'pro'],
  [{ basic: 'tokens', pro: 'credit' }, null, 'basic'],
  [{ basic: 'tokens', pro: 'tokens' }, null, 'pro'],
  [{ basic: 'tokens', pro: 'credit' }, 'pro', 'pro'],
  [{ basic: 'tokens', pro: 'locked' }, 'pro', 'basic'],
  [{ basic: 'tokens', advanced: 'credit' }, 'advanced', 'advanced'],
  [{ basic: 'locked', advanced: 'tokens', pro: 'locked' }, null, 'basic'],
  [{}, 'pro', 'basic'],
] as const)('%j with the preference %s gives %s', (states, preferred, expected) => {
  // Widened, because the cases have different keys and couldn't be indexed by every tier.
  const byTier: Partial<Record<string, 'tokens' | 'credit' | 'locked'>> = states;
  // A tier that the case omits gets no row at all, unlike a locked one.
  const rows = MODEL_TIERS.flatMap(tier => {
    const state = byTier[tier];
    return state ? [{ tier, state, remainingTokens: null, capTokens: null }] : [];
  });
  expect(pickDefaultTier(rows, preferred)).toBe(expected);
});
