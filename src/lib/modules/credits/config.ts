import { fieldAt, isPlainRecord, recordOf } from '#base/records.ts';
import type { ModelTier } from '#rarezaz/shared/cloud.ts';
import { nonNegativeOr, positiveOr, readSetting } from '../settings/settings.ts';
import { creditsToMicro, DEFAULT_TIER_RATES, type Overrides, overrideRate, type TierRates } from './meter.ts';

export interface CreditsConfig {
  /** Multiplies every credit charge. */
  readonly markup: number;
  readonly signupGrantCredits: number;
  readonly signupGrantExpiryDays: number;
  /** The daily allowance that all signed-out visitors share. */
  readonly publicPoolCredits: number;
  /** A balance must be above this to start a call. */
  readonly reserveCredits: number;
  readonly tierRates: TierRates;
  /** By model family: a partial rate. */
  readonly rateOverrides: Overrides;
  /** By model family: the tier that it is charged at. */
  readonly modelTierOverrides: Overrides;
  /** By plan code: daily tokens by tier. */
  readonly dailyQuotaOverrides: Overrides;
  // The service's billing and referral programme read the remaining fields.
  readonly monthlyCreditsOverrides: Overrides;
  readonly referralRewardCredits: number;
  readonly referredBonusCredits: number;
  readonly referralRewardExpiryDays: number;
  readonly referralLifetimeCap: number;
}

const CONFIG_KEY = 'credits.config';

/** Reads the configuration from the database. Each invalid or missing field takes its default. */
export async function getCreditsConfig(): Promise<CreditsConfig> {
  const stored = recordOf(await readSetting(CONFIG_KEY));
  return {
    markup: positiveOr(stored.markup, 1),
    signupGrantCredits: nonNegativeOr(stored.signupGrantCredits, 500),
    signupGrantExpiryDays: expiryDays(stored.signupGrantExpiryDays),
    publicPoolCredits: nonNegativeOr(stored.publicPoolCredits, 200),
    reserveCredits: nonNegativeOr(stored.reserveCredits, 0),
    tierRates: coerceTierRates(stored.tierRates),
    rateOverrides: asOverrides(stored.rateOverrides),
    modelTierOverrides: asOverrides(stored.modelTierOverrides),
    dailyQuotaOverrides: asOverrides(stored.dailyQuotaOverrides),
    monthlyCreditsOverrides: asOverrides(stored.monthlyCreditsOverrides),
    referralRewardCredits: nonNegativeOr(stored.referralRewardCredits, 200),
    referredBonusCredits: nonNegativeOr(stored.referredBonusCredits, 200),
    referralRewardExpiryDays: expiryDays(stored.referralRewardExpiryDays),
    referralLifetimeCap: nonNegativeOr(stored.referralLifetimeCap, 30),
  };
}

/** At most a century: a date too far away is invalid, and no balance could be opened. */
const expiryDays = (value: unknown): number => Math.min(positiveOr(value, 60), 36_500);

const asOverrides = (value: unknown): Overrides => (isPlainRecord(value) ? value : undefined);

function coerceTierRates(stored: unknown): TierRates {
  const rate = (tier: ModelTier) => overrideRate(DEFAULT_TIER_RATES[tier], fieldAt(stored, tier));
  return { basic: rate('basic'), advanced: rate('advanced'), pro: rate('pro') };
}

export const reserveMicro = (config: CreditsConfig): number => creditsToMicro(config.reserveCredits);

/** The configuration and the time that one metering operation works with from start to end. */
export interface Metering {
  readonly config: CreditsConfig;
  readonly now: Date;
}

/** Fills in the defaults for what the caller didn't pass. */
export const resolveMetering = async ({ config, now = new Date() }: Partial<Metering> = {}): Promise<Metering> => ({
  config: config ?? (await getCreditsConfig()),
  now,
});
