// E-mail that apps send, within the monthly quota of the owner's plan.
import { randomUUID } from 'node:crypto';
import { eq, inArray } from 'drizzle-orm';
import { fieldAt } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { emailSends } from '#infra/db/schema.ts';
import { ExpectedError } from '#infra/errors.ts';
import {
  countSince,
  currentMonthStart,
  type MonthlyCaps,
  monthlyCaps,
  monthlyLimitMessage,
  type QuotaState,
  quotaState,
} from '../billing/count-quota.ts';
import { type PlanCode, planFromCode } from '../billing/plans.ts';
import { getUserPlanCode } from '../billing/user-plan.ts';
import { readSetting } from '../settings/settings.ts';
import { type Email, type EmailSendResult, sendAppChannelEmail } from './delivery.ts';

/**
 * `ownerId`, `appId` and `category` serve the quota and the send record; the remaining fields go
 * to delivery.
 */
export interface AppEmail extends Email {
  /** The account whose quota is charged. */
  readonly ownerId: string;
  readonly appId: string;
  readonly category: string;
}

/**
 * Other categories are sent without a quota check and don't use up the quota, but their sends are
 * still recorded.
 */
const QUOTA_EMAIL_CATEGORIES = ['notify_owner'];

/** Throws only when the quota is used up; a failed delivery is a result. */
export async function sendAppEmail(
  { ownerId, appId, category, ...email }: AppEmail,
  { now = new Date(), fetch = globalThis.fetch } = {},
): Promise<EmailSendResult> {
  if (QUOTA_EMAIL_CATEGORIES.includes(category)) {
    const plan = planFromCode(await getUserPlanCode(ownerId)).code;
    const quota = await emailQuotaPreflight(ownerId, plan, now);
    // The refusal comes before delivery, so a rejected e-mail is neither sent nor recorded.
    if (!quota.allowed) {
      const message = monthlyLimitMessage('email', quota, plan, 'batching updates into fewer digests');
      throw new ExpectedError(message, 'email_quota_exhausted');
    }
  }
  const result = await sendAppChannelEmail(email, fetch);
  // An e-mail that was only logged is neither counted nor an error.
  if (!result.ok || result.delivered) {
    // Failed deliveries are recorded as 'error', which the monthly count leaves out, so they use
    // up no quota.
    const status = result.ok ? 'sent' : 'error';
    // Written only after the delivery attempt, so the preflight counts earlier e-mails and not
    // this one.
    await db.insert(emailSends).values({ id: randomUUID(), ownerId, appId, category, status, createdAt: now });
  }
  return result;
}

/**
 * Compares the e-mails already sent this month with the cap of the owner's plan.
 */
const emailQuotaPreflight = async (ownerId: string, plan: PlanCode, now: Date): Promise<QuotaState> =>
  quotaState(await countAppEmailsThisMonth(ownerId, now), (await getEmailQuotaConfig()).monthlyEmails[plan]);

async function getEmailQuotaConfig(): Promise<{ monthlyEmails: MonthlyCaps }> {
  const stored = await readSetting('email.config');
  return { monthlyEmails: monthlyCaps(fieldAt(stored, 'monthlyEmails'), 'monthlyEmailNotifications') };
}

/**
 * These filters must agree with the rows that `sendAppEmail` writes: if it stored another status
 * for a delivered e-mail, that e-mail would escape the quota.
 */
const countAppEmailsThisMonth = (ownerId: string, now: Date): Promise<number> =>
  countSince(
    emailSends,
    currentMonthStart(now),
    eq(emailSends.ownerId, ownerId),
    eq(emailSends.status, 'sent'),
    inArray(emailSends.category, QUOTA_EMAIL_CATEGORIES),
  );
