import { useEffect, useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { requestApp, writeApp } from '#platform/builder-ui/api/app-api.ts';
import { useUndoableState, writeOptimistically } from '#platform/builder-ui/api/optimistic.ts';
import type {
  Invitation,
  InviteResult,
  MemberListItem,
  MemberSettings,
  MembersReply,
} from '#rarezaz/shared/app-console.ts';
import { applyMemberChange, type MemberChange } from './member-rules.ts';
import { invitationNotice, type MembersNotice, memberErrorText } from './member-texts.ts';

export interface Members {
  /** Null until loaded. */
  readonly members: readonly MemberListItem[] | null;
  readonly settings: MemberSettings | null;
  readonly isPublic: boolean;
  readonly notice: MembersNotice | null;
  /** Keeps its identity, so that memoized rows don't re-render. */
  readonly actions: MemberActions;
}

/** Each reports its outcome through the notice. Those that resolve to a flag are optimistic writes. */
export interface MemberActions {
  /** Resolves to the addresses that the service refused, or to null if the whole request failed. */
  inviteMembers(invitation: Invitation): Promise<readonly string[] | null>;
  updateMember(member: MemberListItem, change: MemberChange): Promise<boolean>;
  /** Removes a member or declines a request to join. */
  deleteMember(member: MemberListItem): Promise<boolean>;
  saveMemberSettings(change: Partial<MemberSettings>): Promise<boolean>;
}

/** Loads an app's members once; from then on only the actions change them. Remount for another app. */
export function useMembers(appId: string): Members {
  const t = useTranslations('console.detail.members');
  const [members, changeMembers] = useUndoableState<readonly MemberListItem[]>();
  const [settings, changeSettings] = useUndoableState<MemberSettings>();
  const [isPublic, setIsPublic] = useState(false);
  const [notice, setNotice] = useState<MembersNotice | null>(null);

  useEffect(() => {
    async function loadMembers(): Promise<void> {
      const reply = await requestApp<MembersReply>(appId, 'GET', '/members');
      const { members, settings = null, visibility } = reply.ok ? reply.body : {};
      if (!members) return setNotice({ kind: 'error', text: t('errors.load') });
      changeMembers(() => members);
      changeSettings(() => settings);
      setIsPublic(visibility === 'public');
    }
    void loadMembers();
  }, [appId, changeMembers, changeSettings, t]);

  const actions = useMemo<MemberActions>(() => {
    const showError = (code?: string) => setNotice({ kind: 'error', text: memberErrorText(t, code) });
    const memberPath = (id: string) => `/members/${encodeURIComponent(id)}`;
    return {
      async inviteMembers(invitation) {
        setNotice(null);
        const reply = await requestApp<{ results: readonly InviteResult[] }>(appId, 'POST', '/members', invitation);
        const results = reply.ok && reply.body.results;
        if (!results) {
          showError(reply.ok ? undefined : reply.code);
          return null;
        }
        const invited = results.flatMap(result => (result.ok ? [result.member] : [])).reverse();
        changeMembers(listed => [...invited, ...(listed ?? [])]);
        setNotice(invitationNotice(t, results, invitation.sendEmail));
        return results.flatMap(result => (result.ok ? [] : [result.email]));
      },
      updateMember: ({ id }, change) =>
        writeOptimistically({
          apply: () =>
            changeMembers(
              listed => listed?.map(member => (member.id === id ? applyMemberChange(member, change) : member)) ?? null,
            ),
          send: () => writeApp(appId, 'PATCH', memberPath(id), change),
          onFailure: showError,
        }),
      deleteMember: ({ id }) =>
        writeOptimistically({
          apply: () => changeMembers(listed => listed?.filter(member => member.id !== id) ?? null),
          send: () => writeApp(appId, 'DELETE', memberPath(id)),
          onFailure: () => showError(),
        }),
      saveMemberSettings: change =>
        writeOptimistically({
          apply: () => changeSettings(before => before && { ...before, ...change }),
          send: () => writeApp(appId, 'PUT', '/members/settings', change),
          onFailure: () => showError(),
        }),
    };
  }, [appId, changeMembers, changeSettings, t]);

  return { members, settings, isPublic, notice, actions };
}
