/*
 * Determines which plan a user is on at this moment. The answer is worked out from the user row
 * and the paid periods on each call, so a period that ends drops the user to free without any
 * write.
 */
import { and, desc, eq, gt, lte } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { planPeriods, users } from '#infra/db/schema.ts';
import type { PlanCode } from './plans.ts';

export interface ActivePlanPeriod {
  readonly plan: PlanCode;
  readonly periodStart: Date;
  /**
   * Exclusive, while the start is inclusive: when one period ends at the instant the next begins,
   * only the next one matches.
   */
  readonly periodEnd: Date;
}

/** The paid period that covers `now`; the one that began last when there are several. */
export async function getActivePlanPeriod(userId: string, now = new Date()): Promise<ActivePlanPeriod | null> {
  const period = db
    .select({ plan: planPeriods.plan, periodStart: planPeriods.periodStart, periodEnd: planPeriods.periodEnd })
    .from(planPeriods)
    .where(
      and(
        eq(planPeriods.userId, userId),
        eq(planPeriods.status, 'active'),
        lte(planPeriods.periodStart, now),
        gt(planPeriods.periodEnd, now),
      ),
    )
    .orderBy(desc(planPeriods.periodStart), desc(planPeriods.createdAt))
    .limit(1);
  return (await period.get()) ?? null;
}

/** A plan set by an administrator takes precedence over paid periods. */
export async function getUserPlanCode(userId: string): Promise<PlanCode> {
  const user = await db
    .select({ plan: users.plan, source: users.planSource })
    .from(users)
    .where(eq(users.id, userId))
    .get();
  if (!user) return 'free';
  // Returns before the periods are read, so an administrator can also hold a paying user on free.
  if (user.source === 'admin') return user.plan || 'free';
  return (await getActivePlanPeriod(userId))?.plan ?? 'free';
}
