// Delivers e-mail through the cloud runtime's binding, otherwise through Resend, otherwise by printing it to the log.
import { errorMessage } from '#base/error-message.ts';
import { fieldAt } from '#base/records.ts';
import { getKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { withoutSecret } from '#infra/debug.ts';
import { readErrorText } from '#infra/limited-body.ts';
import { getContextEnv } from '#infra/request-context.ts';
import { DEFAULT_CLOUD_BASE_URL } from '#rarezaz/shared/product.ts';

export interface Email {
  readonly to: string;
  readonly subject: string;
  readonly html: string;
  readonly text?: string;
}

/**
 * Failures come back as a value, so a caller must look at `ok`, and at `delivered` too before it
 * counts the e-mail as sent.
 */
export type EmailSendResult =
  /** `delivered` is false if the e-mail was only logged. */
  | { readonly ok: true; readonly delivered: boolean; readonly id?: string }
  | { readonly ok: false; readonly error: string };

interface Sender {
  readonly email: string;
  readonly name?: string;
}

interface EmailBinding {
  send(message: Email & { from: Sender; replyTo?: string }): Promise<{ messageId?: string } | undefined>;
}

const RESEND_URL = 'https://api.resend.com/emails';
const SERVICE_DOMAIN = new URL(DEFAULT_CLOUD_BASE_URL).hostname;
const DEFAULT_FROM = `Kivo <no-reply@${SERVICE_DOMAIN}>`;
const DEFAULT_APP_FROM = `Kivo Apps <no-reply@apps.${SERVICE_DOMAIN}>`;

/**
 * An id that isn't a string leaves the key out altogether, since spreading `false` adds nothing.
 */
const delivered = (id: unknown): EmailSendResult => ({
  ok: true,
  delivered: true,
  ...(typeof id === 'string' && { id }),
});

/**
 * The same text goes to the log and to the caller, so secrets must be removed before it is passed
 * in.
 */
function failed(label: string, error: string): EmailSendResult {
  console.warn(`[kivo] ${label} — ${error}`);
  return { ok: false, error };
}

/**
 * The optional chaining lets a missing environment or variable count as no binding instead of
 * throwing.
 */
const isBinding = (value: unknown): value is EmailBinding =>
  typeof (value as Partial<EmailBinding> | null | undefined)?.send === 'function';

/** Never throws. */
export async function sendAppChannelEmail(email: Email, fetch = globalThis.fetch): Promise<EmailSendResult> {
  // The request's own environment comes first; an `EMAIL` there that has no `send` function is
  // passed over for the second source.
  const binding = [getContextEnv()?.EMAIL, getKivoCloudflareEnv()?.EMAIL].find(isBinding);
  if (!binding) return sendEmail(email, fetch);
  const { EMAIL_APP_FROM, EMAIL_REPLY_TO: replyTo } = process.env;
  const from = parseFromAddress(EMAIL_APP_FROM || DEFAULT_APP_FROM);
  try {
    // Awaited inside the `try`, so that a rejected send becomes a failed result.
    return delivered((await binding.send({ ...email, from, ...(replyTo && { replyTo }) }))?.messageId);
  } catch (error) {
    const code = (error as { code?: unknown } | null | undefined)?.code;
    return failed('app-channel email send failed', code ? `${code}: ${errorMessage(error)}` : errorMessage(error));
  }
}

/** Splits `Name <address>`; any other text is a bare address. */
function parseFromAddress(sender: string): Sender {
  const [, name, email = sender.trim()] = /^\s*(.*?)\s*<([^\s<>@]+@[^\s<>@]+)>\s*$/.exec(sender) ?? [];
  return { email, ...(name && { name }) };
}

async function sendEmail(email: Email, fetch: typeof globalThis.fetch): Promise<EmailSendResult> {
  const { RESEND_API_KEY: key, EMAIL_FROM, EMAIL_REPLY_TO } = process.env;
  // An empty key counts as none.
  if (!key) {
    console.log(formatForLog(email));
    return { ok: true, delivered: false };
  }
  const { to, subject, html, text } = email;
  const from = EMAIL_FROM || DEFAULT_FROM;
  try {
    const reply = await fetch(RESEND_URL, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ from, to: [to], subject, html, text, reply_to: EMAIL_REPLY_TO || undefined }),
    });
    // The e-mail was accepted even if the reply is unreadable.
    if (reply.ok) return delivered(fieldAt(await reply.json().catch(() => undefined), 'id'));
    // The key is removed before the text is cut, because a key split by the cut would no longer be
    // recognised.
    const detail = withoutSecret(await readErrorText(reply), key).slice(0, 300);
    return failed('email send failed', `Resend responded ${reply.status}: ${detail}`);
  } catch (error) {
    // `fetch` can quote the whole authorization header when it refuses a malformed key, so the key
    // is taken out here too.
    return failed('email send threw', withoutSecret(errorMessage(error), key));
  }
}

function formatForLog({ to, subject, html, text }: Email): string {
  const body = text ? text.split('\n') : [`(html only, ${html.length} chars)`];
  return [
    '',
    '  ┌─ [kivo] email (console fallback — RESEND_API_KEY not set) ─',
    ...[`to:      ${to}`, `subject: ${subject}`, '---', ...body].map(line => `  │ ${line}`),
    `  └${'─'.repeat(60)}`,
    '',
  ].join('\n');
}
