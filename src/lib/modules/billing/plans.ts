/*
 * Holds the fixed table of what each plan costs and allows, and resolves a stored plan code to its
 * entry. The storage check takes its cap from here, and the quota code takes its daily tokens,
 * unless the credits configuration overrides them. A new plan needs a place in PLAN_ORDER as well
 * as in PLANS: a code absent from that list resolves to free.
 */
import type { planCodes } from '#infra/db/schema.ts';
import type { ModelTier } from '#rarezaz/shared/cloud.ts';

export type PlanCode = (typeof planCodes)[number];
/**
 * Compare with 'unlimited' before doing arithmetic, as storageCapExceeded does. A cap of 0 is a
 * real limit that leaves no room.
 */
export type Cap = number | 'unlimited';

export interface Plan {
  readonly code: PlanCode;
  readonly displayName: Readonly<Record<'en' | 'zh-Hans' | 'ja', string>>;
  readonly priceUSDMonthly: number;
  /**
   * The total for a year, not a monthly rate: 143.88 for pro comes to 11.99 a month.
   */
  readonly priceUSDYearly: number;
  readonly monthlyCredits: number;
  /** Unweighted tokens per day. The advanced tier remains only to price past usage. */
  readonly dailyTokenQuota: Readonly<Record<ModelTier, number>>;
  readonly features: {
    readonly createdAppsCap: Cap;
    /** Apps that may have data collections. */
    readonly dbAppsCap: Cap;
    /**
     * Binary megabytes, matching formatStorageMB: free's 52,428,800 bytes are shown as 50 MB.
     */
    readonly storageCapBytes: Cap;
    readonly maxScheduledTasks: Cap;
    /**
     * A lower bound, unlike the caps around it, so a smaller number allows more: 1440 means once a
     * day, 60 once an hour.
     */
    readonly minScheduleIntervalMinutes: number;
    readonly monthlyEmailNotifications: number;
    readonly monthlyImageGenerations: number;
  };
}

export const PLANS: Readonly<Record<PlanCode, Plan>> = {
  free: {
    code: 'free',
    displayName: { en: 'Free', 'zh-Hans': '免费版', ja: 'Free' },
    priceUSDMonthly: 0,
    priceUSDYearly: 0,
    monthlyCredits: 0,
    dailyTokenQuota: { basic: 50_000, advanced: 0, pro: 15_000 },
    features: {
      createdAppsCap: 10,
      dbAppsCap: 5,
      storageCapBytes: 50 * 1024 * 1024,
      maxScheduledTasks: 2,
      minScheduleIntervalMinutes: 1440,
      monthlyEmailNotifications: 30,
      monthlyImageGenerations: 10,
    },
  },
  pro: {
    code: 'pro',
    displayName: { en: 'Pro', 'zh-Hans': 'Pro 会员', ja: 'Pro' },
    priceUSDMonthly: 14.99,
    priceUSDYearly: 143.88,
    monthlyCredits: 1000,
    dailyTokenQuota: { basic: 200_000, advanced: 0, pro: 100_000 },
    features: {
      createdAppsCap: 'unlimited',
      dbAppsCap: 'unlimited',
      storageCapBytes: 'unlimited',
      maxScheduledTasks: 10,
      minScheduleIntervalMinutes: 60,
      monthlyEmailNotifications: 100,
      monthlyImageGenerations: 30,
    },
  },
  max: {
    code: 'max',
    displayName: { en: 'Max', 'zh-Hans': 'Max 会员', ja: 'Max' },
    priceUSDMonthly: 39.99,
    priceUSDYearly: 383.88,
    monthlyCredits: 3000,
    dailyTokenQuota: { basic: 500_000, advanced: 0, pro: 300_000 },
    features: {
      createdAppsCap: 'unlimited',
      dbAppsCap: 'unlimited',
      storageCapBytes: 'unlimited',
      maxScheduledTasks: 'unlimited',
      minScheduleIntervalMinutes: 60,
      monthlyEmailNotifications: 200,
      monthlyImageGenerations: 100,
    },
  },
};

/** The order in which settings list their values per plan. */
export const PLAN_ORDER: readonly PlanCode[] = ['free', 'pro', 'max'];

/** The plan for a stored code. Unknown codes count as free. */
export const planFromCode = (code: string | null | undefined): Plan =>
  PLANS[PLAN_ORDER.find(known => known === code) ?? 'free'];
