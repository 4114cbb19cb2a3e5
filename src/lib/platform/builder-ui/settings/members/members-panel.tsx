/*
 * Puts the owner's roles, the invitation form, the notice, the member list and the settings
 * together around one useMembers call. Data flows down from that hook, and edits go back through
 * its actions, whose failures appear in the shared notice. The panel tells its parent about two
 * things: the number of open requests and newly accepted owner roles.
 */
import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { useTranslations } from 'use-intl';
import { SettingsCard, SettingsColumn, SettingsHint, SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { InviteForm } from './invite-form.tsx';
import { MemberList } from './member-list.tsx';
import { MemberSettingsSection, OwnerRolesBox } from './member-settings.tsx';
import type { DeclaredRole } from './role-chips.tsx';
import { useMembers } from './use-members.ts';

export interface MembersPanelProps {
  readonly appId: string;
  readonly roles: readonly DeclaredRole[];
  /** Called with the number of people waiting for approval whenever the list changes. */
  readonly onRequestsChange: (count: number) => void;
  /** Called once the service has accepted the owner's new roles. */
  readonly onOwnerRolesChange: (roles: readonly string[] | null) => void;
}

/** The Builder's Members tab. */
export const MembersPanel = (props: MembersPanelProps): ReactNode => <AppMembers key={props.appId} {...props} />;

/**
 * MembersPanel gives this component the appId as its key, so another app mounts it afresh and no
 * typed text, filter or notice carries over.
 */
function AppMembers({ appId, roles, onRequestsChange, onOwnerRolesChange }: MembersPanelProps): ReactNode {
  const t = useTranslations('console.detail.members');
  const common = useTranslations('common');
  const { isLoading, members, settings, isPublic, notice, actions } = useMembers(appId);

  // An effect event calls the latest callback without being a dependency, so a parent that passes
  // a new function on each render doesn't set off another report.
  const reportRequests = useEffectEvent(onRequestsChange);
  useEffect(() => {
    // Before the list has loaded there is nothing to count, and reporting 0 would wrongly say that
    // nobody is waiting.
    if (members) reportRequests(members.filter(({ status }) => status === 'requested').length);
  }, [members]);

  async function saveOwnerRoles(ownerRoles: readonly string[] | null): Promise<void> {
    // A refused save must not reach the parent, which would otherwise hold roles the service
    // doesn't have.
    if (await actions.saveMemberSettings({ ownerRoles })) onOwnerRolesChange(ownerRoles);
  }

  // Members and settings are checked separately, and each part appears once its data is there.
  // After a failed load neither is shown and the loading hint is gone, which leaves the notice to
  // explain.
  return (
    <SettingsColumn>
      <SettingsCard title={t('title')} sub={t('sub')}>
        <div className="flex flex-col gap-4 py-4">
          {roles.length === 0 && <SettingsHint>{t('noRoles')}</SettingsHint>}
          {roles.length > 0 && settings && (
            <OwnerRolesBox roles={roles} ownerRoles={settings.ownerRoles} onChange={saveOwnerRoles} />
          )}
          <InviteForm roles={roles} onInvite={actions.inviteMembers} />
          {/* Sticky, because the row or setting that failed may be far below. */}
          <SettingsNotice kind={notice?.kind} className="sticky top-0 z-10 -my-2 bg-shell-surface py-2">
            {notice?.text}
          </SettingsNotice>
          <div className="border-t pt-4">
            {members && <MemberList members={members} roles={roles} actions={actions} />}
            {!members && isLoading && <SettingsHint>{common('loading')}</SettingsHint>}
          </div>
          {settings && (
            <MemberSettingsSection {...{ roles, settings, isPublic }} onChange={actions.saveMemberSettings} />
          )}
        </div>
      </SettingsCard>
    </SettingsColumn>
  );
}
