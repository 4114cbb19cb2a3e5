import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { moveChoice } from '#platform/ui-kit/move-choice.ts';

export const WORKSPACE_TABS = ['build', 'versions', 'schedules', 'members', 'settings'] as const;
export type WorkspaceTab = (typeof WORKSPACE_TABS)[number];

export interface BuilderWorkspaceTabsProps {
  readonly tab: WorkspaceTab;
  readonly onSelectTab: (tab: WorkspaceTab) => void;
  readonly currentVersionNumber: number | null;
  readonly scheduleCount: number | null;
  /** Disabled tasks that the user hasn't seen yet. */
  readonly schedulesAlertCount: number;
  readonly memberRequests?: number | undefined;
}

const COUNTER_CLASSES = 'px-1.5 py-0 text-[10.5px] leading-[14px]';

export function BuilderWorkspaceTabs(props: BuilderWorkspaceTabsProps): ReactNode {
  const { tab: selected, onSelectTab, currentVersionNumber, schedulesAlertCount, memberRequests = 0 } = props;
  const scheduleCount = props.scheduleCount ?? 0;
  const hasAlerts = schedulesAlertCount > 0;
  const t = useTranslations('builder.workspace');
  const counters: Partial<Record<WorkspaceTab, ReactNode>> = {
    versions: currentVersionNumber !== null && (
      <span className="font-mono font-normal text-[10.5px]">v{currentVersionNumber}</span>
    ),
    schedules: scheduleCount > 0 && (
      <Pill
        tone={hasAlerts ? 'warning' : 'neutral'}
        title={hasAlerts ? t('schedulesOffHint', { count: String(schedulesAlertCount) }) : undefined}
        className={COUNTER_CLASSES}
      >
        {scheduleCount}
      </Pill>
    ),
    members: memberRequests > 0 && (
      <Pill
        tone="accent"
        title={t('memberRequestsHint', { count: String(memberRequests) })}
        className={COUNTER_CLASSES}
      >
        {memberRequests}
      </Pill>
    ),
  };
  return (
    <div
      role="tablist"
      onKeyDown={moveChoice}
      className="flex shrink-0 gap-0.5 rounded-full border bg-shell-surface p-0.5 [app-region:no-drag]"
    >
      {WORKSPACE_TABS.map(tab => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === selected}
          tabIndex={tab === selected ? 0 : -1}
          data-tour-id={tab === 'versions' ? 'builder-versions' : undefined}
          onClick={() => onSelectTab(tab)}
          className={mergeClassNames(
            'flex h-6 items-center gap-1.5 whitespace-nowrap rounded-full px-2.5 font-semibold text-[12px]',
            tab === selected ? 'bg-shell-fg text-shell-bg' : 'text-shell-muted hover:text-shell-fg',
          )}
        >
          {t(`tabs.${tab}`)}
          {counters[tab]}
        </button>
      ))}
    </div>
  );
}
