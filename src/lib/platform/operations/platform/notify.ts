import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { escapeHtml } from '#base/escape-html.ts';
import { db } from '#infra/db/db.ts';
import { apps, users } from '#infra/db/schema.ts';
import { ExpectedError } from '#infra/errors.ts';
import { defineOperation } from '../operation.ts';

const BODY_STYLE = 'font-family:ui-sans-serif,system-ui,sans-serif;font-size:14px;line-height:1.6;white-space:pre-wrap';

export const notifyOwner = defineOperation({
  description:
    "E-mail the app's owner at their verified account address; it takes no recipient. Call it only from a schedule's action list, after an agent or AI step has written the digest: in page and component actions the spec validator refuses it, and so does the run time. E-mails are a scarce monthly quota per plan (30 a month on the free plan), so send one digest per run rather than several. An exhausted quota fails with the code email_quota_exhausted until the next month. Returns {delivered}, which is false when no e-mail provider is configured and the message was logged instead.",
  paramsSchema: z.object({
    subject: z.string().min(1).max(200),
    message: z.string().min(1).max(8000).describe('Plain text. Markdown is sent unchanged, never interpreted as HTML.'),
  }),
  outputSchema: z.object({ delivered: z.boolean() }),
  async handler({ subject, message }, { scheduled, tenantId, appId }) {
    if (scheduled !== true) {
      throw new ExpectedError(
        "platform.notify.owner is only available inside a schedule's actions — user-triggered actions must not email the owner.",
        'notify_schedule_only',
      );
    }
    const to = await verifiedAddressOf(tenantId);
    const app = await db.select({ name: apps.name }).from(apps).where(eq(apps.id, appId)).get();
    // Imported lazily, because a desktop host never gets this far.
    const { sendAppEmail } = await import('#modules/email/app-email.ts');
    const result = await sendAppEmail({
      ownerId: tenantId,
      appId,
      category: 'notify_owner',
      to,
      // A line break in the subject could inject headers.
      subject: (app?.name ? `[${app.name}] ${subject}` : subject).replace(/\r\n?|[\n\u2028\u2029]/g, ' '),
      html: `<div style="${BODY_STYLE}">${escapeHtml(message)}</div>`,
      text: message,
    });
    if (!result.ok) throw new ExpectedError(`Email delivery failed: ${result.error}`, 'notify_delivery_failed');
    return { delivered: result.delivered };
  },
});

async function verifiedAddressOf(userId: string): Promise<string> {
  const owner = await db
    .select({ email: users.email, verifiedAt: users.emailVerifiedAt })
    .from(users)
    .where(eq(users.id, userId))
    .get();
  if (!owner?.email) throw new ExpectedError('The app owner has no account email to notify.', 'notify_no_recipient');
  if (owner.verifiedAt) return owner.email;
  throw new ExpectedError(
    "The app owner's account email is not verified — notifications are only sent to a verified address.",
    'notify_email_unverified',
  );
}
