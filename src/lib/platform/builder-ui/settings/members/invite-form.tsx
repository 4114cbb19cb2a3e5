/*
 * Turns pasted text, chosen roles and an e-mail option into one invitation. The addresses are
 * derived from the text on each render rather than stored, so the button's count and the request
 * come from the same list. After the answer the text is rewritten to hold what was not invited,
 * ready to be corrected and sent again.
 */
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { SETTINGS_FIELD_CLASSES, SettingsCheckbox } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { useImeSafeEnter } from '#platform/ui-kit/hooks/use-ime-safe-enter.ts';
import { extractEmails, withoutEmails } from './extract-emails.ts';
import { type DeclaredRole, RoleChips } from './role-chips.tsx';
import type { MemberActions } from './use-members.ts';

export interface InviteFormProps {
  readonly roles: readonly DeclaredRole[];
  readonly onInvite: MemberActions['inviteMembers'];
}

/**
 * The split stops at this limit, so a paste of 200 lines gives 5 rows, while an empty text still
 * gives 1.
 */
const MAX_ROWS = 5;

export function InviteForm({ roles, onInvite }: InviteFormProps): ReactNode {
  const t = useTranslations('console.detail.members');
  const [text, setText] = useState('');
  const [chosenRoles, setChosenRoles] = useState<readonly string[]>([]);
  const [sendEmail, setSendEmail] = useState(true);
  const [isInviting, whileInviting] = useBusy();
  const { compositionProps, isSubmitEnter } = useImeSafeEnter();
  const emails = extractEmails(text);
  const idleLabel = emails.length > 1 ? t('inviteCount', { count: String(emails.length) }) : t('invite');

  function invite(): void {
    // Enter also leads here, and unlike the button it is not disabled while the text holds no
    // address.
    if (emails.length === 0) return;
    whileInviting(async () => {
      const failed = await onInvite({ emails, roles: chosenRoles, sendEmail });
      // Without a list of failures the text and the roles stay as they were. An empty list is
      // truthy and goes on, because then every address was invited.
      if (!failed) return;
      // Compared without case, since the answer may spell an address differently from the text.
      const refused = new Set(failed.map(email => email.toLowerCase()));
      const rest = withoutEmails(
        text,
        emails.filter(email => !refused.has(email.toLowerCase())),
      );
      // The text read before the request can be replaced here because the field is read-only
      // meanwhile, so no typing is lost.
      setText(rest);
      // While something is left, the roles stay chosen for the next attempt.
      if (rest === '') setChosenRoles([]);
    });
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!isSubmitEnter(event)) return;
    // Without this, the Enter that sends would also add a line break to the text.
    event.preventDefault();
    invite();
  }

  return (
    <div className="flex flex-col gap-2.5">
      <div className="flex items-start gap-2">
        <WritingArea
          text={text}
          readOnly={isInviting}
          rows={text.split('\n', MAX_ROWS).length}
          placeholder={t('emailPlaceholder')}
          aria-label={t('invite')}
          spellCheck={false}
          onWrite={setText}
          onKeyDown={onKeyDown}
          {...compositionProps}
          className={`${SETTINGS_FIELD_CLASSES} flex-1 resize-none placeholder:truncate`}
        />
        <ShellButton variant="primary" disabled={isInviting || emails.length === 0} onClick={invite} className="mt-0.5">
          {isInviting ? t('inviting') : idleLabel}
        </ShellButton>
      </div>
      {roles.length > 0 && (
        <div className="flex items-baseline gap-2">
          <span className="shrink-0 text-[12px] text-shell-muted">{t('rolesLabel')}</span>
          <RoleChips label={t('rolesLabel')} roles={roles} selected={chosenRoles} onChange={setChosenRoles} />
        </div>
      )}
      <SettingsCheckbox checked={sendEmail} onChange={setSendEmail} label={t('sendEmail')} hint={t('noEmailHint')} />
    </div>
  );
}
