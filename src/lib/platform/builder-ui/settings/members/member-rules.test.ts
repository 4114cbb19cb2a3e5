/*
 * Checks the order and the filtering of members with fixed lists, where each id names the case it
 * stands for. Ids double as the start of the address, so searches can match them.
 */
import { expect, test } from 'vitest';
import type { MemberListItem } from '#rarezaz/shared/app-console.ts';
import { filterMembers, sortMembers } from './member-rules.ts';

const member = (id: string, status: string, fields: Partial<MemberListItem> = {}) =>
  ({ id, email: `${id}@x.org`, name: null, status, ...fields }) as MemberListItem;

const members = [
  member('disabled', 'disabled'),
  member('no-time', 'active'),
  member('bad-time', 'active', { lastSeenAt: 'never', joinedAt: '2026-09-01' }),
  member('invited', 'invited', { name: 'Grace HOPPER' }),
  member('seen', 'active', { lastSeenAt: '2026-02-01', joinedAt: '2026-09-01' }),
  member('joined', 'active', { lastSeenAt: null, joinedAt: '2026-03-01', createdAt: '2026-01-01' }),
  member('requested', 'requested'),
  member('unknown', 'banned'),
];
const ids = (list: readonly MemberListItem[]) => list.map(({ id }) => id).join(' ');

// "banned" is not in the status order, so its index of -1 puts it first. "joined" has no last
// visit and counts from March, ahead of "seen" in February, whose later joinedAt is ignored.
// "no-time" and the unparsable "bad-time" both count as 0 and keep their order.
test('sorts by status, then by latest activity, and keeps the order of ties', () => {
  expect(ids(sortMembers(members))).toBe('unknown requested joined seen no-time bad-time invited disabled');
});

// "ed@" also occurs in the invited, requested and disabled addresses, so that case needs both
// conditions. Two blanks are trimmed to an empty search, which matches everyone.
test.each([
  ['all', ' Hopper ', 'invited'],
  ['all', '-TIME@', 'no-time bad-time'],
  ['active', 'ed@', 'joined'],
  ['disabled', '  ', 'disabled'],
] as const)('status %s with the search %j lists: %s', (status, search, expected) => {
  expect(ids(filterMembers(members, status, search))).toBe(expected);
});
