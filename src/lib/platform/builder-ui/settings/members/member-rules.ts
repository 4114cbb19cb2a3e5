// The members panel's logic that needs no React.
import { foldCase } from '#base/fold-case.ts';
import { MEMBER_STATUS_ORDER, type MemberListItem, type MemberStatus } from '#rarezaz/shared/app-console.ts';

export type MemberChange = { readonly status: 'active' | 'disabled' } | { readonly roles: readonly string[] };

const STATUS_ORDER: readonly string[] = MEMBER_STATUS_ORDER;

/** By status, then by latest activity. */
export function sortMembers(members: readonly MemberListItem[]): MemberListItem[] {
  return members
    .map(member => ({ member, rank: STATUS_ORDER.indexOf(member.status), time: activityTime(member) }))
    .sort((a, b) => a.rank - b.rank || b.time - a.time)
    .map(({ member }) => member);
}

const activityTime = ({ lastSeenAt, joinedAt, createdAt }: MemberListItem): number =>
  Date.parse(lastSeenAt ?? joinedAt ?? createdAt ?? '') || 0;

export function filterMembers(
  members: readonly MemberListItem[],
  status: MemberStatus | 'all',
  search: string,
): MemberListItem[] {
  const text = foldCase(search.trim());
  return members.filter(
    member =>
      (status === 'all' || member.status === status) &&
      (member.email.includes(text) || foldCase(member.name ?? '').includes(text)),
  );
}

/** The member after the change. Someone who is enabled but has never joined is "invited". */
export function applyMemberChange(member: MemberListItem, change: MemberChange): MemberListItem {
  const hasNotJoined = 'status' in change && change.status === 'active' && !member.userId;
  return hasNotJoined ? { ...member, status: 'invited' } : { ...member, ...change };
}

/** Removes the id if it is in the list, else appends it. */
export const toggleId = (ids: readonly string[], id: string): readonly string[] =>
  ids.includes(id) ? ids.filter(other => other !== id) : [...ids, id];
