/*
 * Lists the members in sorted order under status chips and, for longer lists, a search field. The
 * chosen status and the search text are state, but what takes effect is worked out on each render
 * from the current members, since a change to the list can remove the chip or the field that set
 * them. Filtering runs on the sorted list and keeps its order.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { BatchedItems } from '#app-renderer/widgets/batched-items.tsx';
import { SettingsHint, ToggleChip } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellSearchInput } from '#platform/ui-kit/controls/shell-search-input.tsx';
import { MEMBER_STATUS_ORDER, type MemberListItem, type MemberStatus } from '#rarezaz/shared/app-console.ts';
import { MemberRow } from './member-row.tsx';
import { filterMembers, sortMembers } from './member-rules.ts';
import type { DeclaredRole } from './role-chips.tsx';
import type { MemberActions } from './use-members.ts';

export interface MemberListProps {
  readonly members: readonly MemberListItem[];
  readonly roles: readonly DeclaredRole[];
  readonly actions: MemberActions;
}

/** Longer lists get a search field. */
const MEMBER_SEARCH_THRESHOLD = 8;

export function MemberList({ members, roles, actions }: MemberListProps): ReactNode {
  const t = useTranslations('console.detail.members');
  const [chosenStatus, setChosenStatus] = useState<MemberStatus | 'all'>('all');
  const [search, setSearch] = useState('');
  // This hook has to stay above the early return: React needs the same hooks in the same order
  // whether or not the list is empty.
  const sorted = useMemo(() => sortMembers(members), [members]);
  if (members.length === 0) return <SettingsHint>{t('empty')}</SettingsHint>;

  const byStatus = Map.groupBy(members, member => member.status);
  // When the last member with the chosen status is gone, its chip is gone too, so the list falls
  // back to "all". The choice itself is kept and takes effect again if such a member returns.
  const status = chosenStatus !== 'all' && byStatus.has(chosenStatus) ? chosenStatus : 'all';
  // Counts the whole list, not the filtered rows; otherwise a search with few matches would remove
  // its own field.
  const hasSearch = members.length > MEMBER_SEARCH_THRESHOLD;
  // Once the field is gone its text can't be cleared, so it must stop filtering.
  const rows = filterMembers(sorted, status, hasSearch ? search : '').map(member => ({ key: member.id, member }));

  // A status without members gives an undefined count, which becomes 0 and yields no chip.
  // Statuses outside MEMBER_STATUS_ORDER get no chip either, so their members are listed under
  // "all".
  const filterChip = (value: MemberStatus | 'all', label: string, count = 0) =>
    count > 0 && (
      <ToggleChip key={value} pressed={value === status} onClick={() => setChosenStatus(value)}>
        {label} <span className="tabular-nums">{count}</span>
      </ToggleChip>
    );

  return (
    <>
      <div className="flex flex-wrap items-center gap-1.5">
        {filterChip('all', t('filterAll'), members.length)}
        {MEMBER_STATUS_ORDER.map(each => filterChip(each, t(`status.${each}`), byStatus.get(each)?.length))}
        {hasSearch && (
          <ShellSearchInput
            type="search"
            value={search}
            placeholder={t('searchPlaceholder')}
            aria-label={t('searchPlaceholder')}
            onChange={event => setSearch(event.target.value)}
            className="ml-auto w-56"
          />
        )}
      </div>
      <ul className="mt-1 -mb-3 divide-y">
        <BatchedItems items={rows} spacer="li">
          {({ key, member }, _, position) => <MemberRow key={key} {...{ member, roles, actions }} {...position} />}
        </BatchedItems>
      </ul>
    </>
  );
}
