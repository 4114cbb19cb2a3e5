/*
 * Turns the service's answers to an invitation into translated text. A refusal's code is looked up
 * among the known ones first, so an unknown code can't become a missing translation key.
 */
import type { useTranslations } from 'use-intl';
import { INVITE_ERROR_CODES, type InviteResult } from '#rarezaz/shared/app-console.ts';

type Translate = ReturnType<typeof useTranslations<'console.detail.members'>>;

export interface MembersNotice {
  readonly kind: 'ok' | 'error';
  readonly text: string;
}

/** The text for a refusal's code, or the generic one. */
export const memberErrorText = (t: Translate, code?: string): string =>
  t(`errors.${INVITE_ERROR_CODES.find(known => known === code) ?? 'generic'}`);

/**
 * One failure is enough to make the notice an error, even if others were invited: two invited and
 * one refused give both sentences, with kind "error". A single success mentions the e-mail only if
 * it was asked for and reported as sent.
 */
export function invitationNotice(t: Translate, results: readonly InviteResult[], sendEmail: boolean): MembersNotice {
  const invited = results.filter(result => result.ok);
  const failed = results.filter(result => !result.ok);
  const list = failed.map(({ email, code }) => `${email} (${memberErrorText(t, code)})`).join('; ');
  const parts = [
    invited.length === 1 && t(sendEmail && invited[0]?.emailSent ? 'invitedWithEmail' : 'invited'),
    invited.length > 1 && t('batchInvited', { count: String(invited.length) }),
    failed.length > 0 && t('batchFailed', { list }),
  ];
  return { kind: failed.length > 0 ? 'error' : 'ok', text: parts.filter(Boolean).join(' ') };
}
