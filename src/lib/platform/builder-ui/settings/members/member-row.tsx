/*
 * Shows one member with status, latest activity, role chips and the buttons that suit the status.
 * The row keeps no state: each click goes to the shared actions, and the result comes back as a
 * new member prop.
 */
import { memo, type ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { SetPosition } from '#app-renderer/widgets/batched-items.tsx';
import { useDialogs } from '#platform/ui-kit/controls/dialogs.tsx';
import { SettingsHint } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { Pill, type PillTone } from '#platform/ui-kit/controls/status.tsx';
import { TimeText } from '#platform/ui-kit/controls/time-text.tsx';
import { MEMBER_STATUS_ORDER, type MemberListItem, type MemberStatus } from '#rarezaz/shared/app-console.ts';
import { type DeclaredRole, RoleChips } from './role-chips.tsx';
import type { MemberActions } from './use-members.ts';

/**
 * The position fields are optional and are passed on to the list item as attributes.
 */
export interface MemberRowProps extends Partial<SetPosition> {
  readonly member: MemberListItem;
  readonly roles: readonly DeclaredRole[];
  readonly actions: MemberActions;
}

const STATUS_TONES: Readonly<Record<MemberStatus, PillTone>> = {
  requested: 'accent',
  active: 'success',
  invited: 'warning',
  disabled: 'neutral',
};

/**
 * With memo, a row renders again only when a prop or a translation changes, which helps as long as
 * the parent passes the same member, roles and actions objects.
 */
export const MemberRow = memo(function MemberRow({ member, roles, actions, ...position }: MemberRowProps): ReactNode {
  const t = useTranslations('console.detail.members');
  const { name, email } = member;
  // A status this code doesn't know gives undefined. The pill then shows the raw status without a
  // tone, instead of asking for a translation by an unknown key.
  const status = MEMBER_STATUS_ORDER.find(known => known === member.status);
  return (
    <li {...position} className="flex flex-col gap-2 py-3">
      <div className="flex items-center gap-1.5">
        <div className="min-w-0 flex-1 select-text">
          <p className="truncate font-semibold">{name || email}</p>
          {name && <SettingsHint className="truncate">{email}</SettingsHint>}
          <MemberActivityLine member={member} />
        </div>
        <Pill tone={status && STATUS_TONES[status]} className="mr-1">
          {status ? t(`status.${status}`) : member.status}
        </Pill>
        <MemberButtons member={member} actions={actions} />
      </div>
      <RoleChips
        label={email}
        roles={roles}
        selected={member.roles}
        onChange={roles => actions.updateMember(member, { roles })}
      />
    </li>
  );
});

/**
 * A request gets approve and decline; any other status, known or not, gets enable or disable, plus
 * remove.
 */
function MemberButtons({ member, actions }: Pick<MemberRowProps, 'member' | 'actions'>): ReactNode {
  const t = useTranslations('console.detail.members');
  const { confirm } = useDialogs();
  // Serves both approve and enable. For a member without a userId, applyMemberChange turns this
  // same change into "invited".
  const activate = () => actions.updateMember(member, { status: 'active' });
  const disable = () => actions.updateMember(member, { status: 'disabled' });
  // Declining deletes the member at once, whereas removeMember asks first.
  const declineMember = () => actions.deleteMember(member);

  async function removeMember(): Promise<void> {
    const question = t('removeConfirm', { email: member.email });
    if (await confirm(question, { action: t('remove'), isDangerous: true })) await actions.deleteMember(member);
  }

  if (member.status === 'requested') {
    return (
      <>
        <ShellButton key="approve" size="sm" variant="primary" onClick={activate}>
          {t('approve')}
        </ShellButton>
        <ShellButton key="decline" size="sm" variant="ghost" onClick={declineMember}>
          {t('decline')}
        </ShellButton>
      </>
    );
  }
  // The two keys below differ, so React replaces the button when the status flips. Focus and other
  // element state don't carry over to a button with the opposite effect.
  const isDisabled = member.status === 'disabled';
  return (
    <>
      <ShellButton key={isDisabled ? 'enable' : 'disable'} size="sm" onClick={isDisabled ? activate : disable}>
        {t(isDisabled ? 'enable' : 'disable')}
      </ShellButton>
      <ShellButton size="sm" variant="danger" onClick={removeMember}>
        {t('remove')}
      </ShellButton>
    </>
  );
}

/**
 * The first case that applies wins: when a request or invitation was made, then the last visit,
 * then "never opened" for an active member. For example, a disabled member without a last visit
 * gets no line.
 */
function MemberActivityLine({ member }: Pick<MemberRowProps, 'member'>): ReactNode {
  const t = useTranslations('console.detail.members.activity');
  const { status, createdAt, lastSeenAt } = member;
  // The key is also a member status in two of its three values, which lets the caller pass the
  // status itself.
  const line = (key: 'requested' | 'invited' | 'lastSeen', value: string) => (
    <SettingsHint>{t.rich(key, { time: () => <TimeText value={value} kind="relative" /> })}</SettingsHint>
  );
  if ((status === 'requested' || status === 'invited') && createdAt) return line(status, createdAt);
  if (lastSeenAt) return line('lastSeen', lastSeenAt);
  return status === 'active' && <SettingsHint>{t('neverOpened')}</SettingsHint>;
}
