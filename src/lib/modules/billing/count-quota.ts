// Quotas that count things, such as images and e-mails. They are checked before the work and counted after it, without
// a lock, so concurrent calls can exceed a cap by the number in flight.
import { and, count, gte, type SQL } from 'drizzle-orm';
import { fieldAt } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import type { emailSends, imageGenerations } from '#infra/db/schema.ts';
import { nonNegativeOr } from '../settings/settings.ts';
import { PLANS, type PlanCode } from './plans.ts';

export interface QuotaState {
  readonly allowed: boolean;
  readonly used: number;
  readonly remaining: number;
  readonly cap: number;
}

export type MonthlyCaps = Readonly<Record<PlanCode, number>>;

export const quotaState = (used: number, cap: number): QuotaState => ({
  allowed: used < cap,
  used,
  remaining: Math.max(0, cap - used),
  cap,
});

/** A stored cap rounded down, or the default if it is invalid. */
export const capOr = (stored: unknown, fallback: number): number => Math.floor(nonNegativeOr(stored, fallback));

/** The stored caps by plan. Each defaults to the plan's own figure for the feature. */
export function monthlyCaps(
  stored: unknown,
  feature: 'monthlyImageGenerations' | 'monthlyEmailNotifications',
): MonthlyCaps {
  const cap = (plan: PlanCode) => capOr(fieldAt(stored, plan), PLANS[plan].features[feature]);
  return { free: cap('free'), pro: cap('pro'), max: cap('max') };
}

export const currentMonthStart = (now: Date): Date => new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth()));

export const currentDayStart = (now: Date): Date =>
  new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate()));

export async function countSince(
  table: typeof emailSends | typeof imageGenerations,
  since: Date,
  ...conditions: SQL[]
): Promise<number> {
  const row = await db
    .select({ rows: count() })
    .from(table)
    .where(and(...conditions, gte(table.createdAt, since)))
    .get();
  return row?.rows ?? 0;
}

export const monthlyLimitMessage = (what: string, { used, cap }: QuotaState, plan: PlanCode, advice: string): string =>
  `Monthly ${what} limit reached (${used}/${cap} used on the ${plan} plan). ` +
  `The quota resets at the start of next month (UTC); consider ${advice} or upgrading the plan.`;
