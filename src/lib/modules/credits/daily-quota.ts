// A plan's daily tokens: one bucket per user and tier, refilled at the first use after its 24-hour window has ended.
import { and, eq, lte, sql } from 'drizzle-orm';
import { addMs, DAY_MS } from '#base/durations.ts';
import { fieldAt } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import type { Db, Statement } from '#infra/db/handle.ts';
import { dailyQuotaBalances } from '#infra/db/schema.ts';
import { type ModelTier, TIER_ORDER } from '#rarezaz/shared/cloud.ts';
import { type Plan, planFromCode } from '../billing/plans.ts';
import { nonNegativeOr } from '../settings/settings.ts';
import { type Metering, resolveMetering } from './config.ts';
import { type CallDetails, type CreditOwner, ledgerInsert } from './ledger.ts';
import type { Overrides, TokenUsage } from './meter.ts';

interface QuotaBucket {
  readonly tier: ModelTier;
  readonly remainingTokens: number;
  /** The allowance of the current plan, which `remainingTokens` follows from the next refill on. */
  readonly capTokens: number;
  readonly resetAt: Date;
}

function effectiveDailyQuota(plan: Plan, overrides: Overrides): Record<ModelTier, number> {
  const allowance = (tier: ModelTier) =>
    Math.floor(nonNegativeOr(fieldAt(overrides, plan.code, tier), plan.dailyTokenQuota[tier]));
  return { basic: allowance('basic'), advanced: allowance('advanced'), pro: allowance('pro') };
}

const nextDailyReset = (now: Date): Date => addMs(now, DAY_MS);

const { ownerKind, ownerId, tier: tierColumn, remainingTokens, resetAt } = dailyQuotaBalances;

const bucketOf = (userId: string, tier: ModelTier) =>
  and(eq(ownerKind, 'user'), eq(ownerId, userId), eq(tierColumn, tier));

async function ensureQuotaBucket(
  userId: string,
  tier: ModelTier,
  plan: Plan,
  overrides?: Partial<Metering>,
): Promise<QuotaBucket> {
  const { config, now } = await resolveMetering(overrides);
  const capTokens = effectiveDailyQuota(plan, config.dailyQuotaOverrides)[tier];
  const read = () =>
    db.select({ remainingTokens, resetAt }).from(dailyQuotaBalances).where(bucketOf(userId, tier)).get();
  const stored = await read();
  if (stored && stored.resetAt > now) return { tier, capTokens, ...stored };

  const full = { remainingTokens: capTokens, resetAt: nextDailyReset(now) };
  await db
    .insert(dailyQuotaBalances)
    .values({ ownerKind: 'user', ownerId: userId, tier, ...full, updatedAt: now })
    .onConflictDoUpdate({
      target: [ownerKind, ownerId, tierColumn],
      set: { ...full, updatedAt: now },
      // A concurrent call may already have refilled and drained it.
      setWhere: lte(resetAt, now),
    });
  return { tier, capTokens, ...((await read()) ?? full) };
}

/** The tokens left in the owner's bucket. Only users with a plan that grants the tier have one. */
export async function tokensLeft(
  owner: CreditOwner,
  planCode: string | null | undefined,
  tier: ModelTier,
  metering: Metering,
): Promise<number> {
  if (owner.kind !== 'user' || !planCode) return 0;
  const plan = planFromCode(planCode);
  if (effectiveDailyQuota(plan, metering.config.dailyQuotaOverrides)[tier] === 0) return 0;
  return (await ensureQuotaBucket(owner.id, tier, plan, metering)).remainingTokens;
}

/** The cheapest tier whose bucket still holds tokens, otherwise "basic". */
export async function pickInnerTier(
  owner: CreditOwner,
  planCode: string | null | undefined,
  overrides?: Partial<Metering>,
): Promise<ModelTier> {
  const metering = await resolveMetering(overrides);
  for (const tier of TIER_ORDER) {
    if ((await tokensLeft(owner, planCode, tier, metering)) > 0) return tier;
  }
  return 'basic';
}

/** Take tokens from the bucket of the call's tier, which stops at 0, and write the quota row. */
export function quotaStatements(
  handle: Db,
  call: CallDetails & { readonly modelTier: ModelTier },
  usage: TokenUsage,
  quotaTokens: number,
  now: Date,
): Statement[] {
  const bucket = `quota-${call.modelTier}` as const;
  return [
    handle
      .update(dailyQuotaBalances)
      .set({ remainingTokens: sql`max(0, ${remainingTokens} - ${quotaTokens})`, updatedAt: now })
      .where(bucketOf(call.owner.id, call.modelTier)),
    ledgerInsert(handle, { ...call, ...usage, viewer: undefined, bucket, quotaTokens, creditsMicro: 0 }, now),
  ];
}
