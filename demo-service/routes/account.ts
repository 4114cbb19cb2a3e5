import type { TierAccess } from '#rarezaz/shared/cloud.ts';
import { type Routes, signedIn } from '../http.ts';

const SCRIPTED_TIERS: TierAccess['tiers'] = [
  { tier: 'basic', state: 'tokens', remainingTokens: 50_000, capTokens: 100_000 },
  { tier: 'pro', state: 'locked', remainingTokens: 0, capTokens: 0 },
];

export const ACCOUNT_ROUTES: Routes = {
  'GET /api/rarezaz/me': signedIn(({ user }) => ({ user })),
  'DELETE /api/rarezaz/device-token/current': signedIn(({ token }, service) => {
    service.revokeToken(token);
    return { ok: true };
  }),
  // Without AI there is no model to choose, and an empty list hides the tier picker.
  'GET /api/usage/tier-access': signedIn((_, { scripts }) => ({
    tiers: scripts ? SCRIPTED_TIERS : [],
    creditBalanceMicro: 0,
  })),
};
