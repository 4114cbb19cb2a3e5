import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { SettingsColumn, SettingsHint } from '#platform/ui-kit/controls/settings-kit.tsx';
import { EmptyText } from '#platform/ui-kit/controls/shell-parts.tsx';
import { ScheduleTaskCard } from './schedule-task-card.tsx';
import { useSchedules } from './use-schedules.ts';

export interface SchedulesPanelProps {
  readonly appId: string;
}

/** Lists an app's scheduled tasks, to switch them on and off or run them now. */
export const SchedulesPanel = ({ appId }: SchedulesPanelProps): ReactNode => <AppSchedules key={appId} appId={appId} />;

function AppSchedules({ appId }: SchedulesPanelProps): ReactNode {
  const t = useTranslations('schedules');
  const { schedules, isLoading, reload } = useSchedules(appId);
  if (!schedules) return <EmptyText>{isLoading ? '…' : t('failed')}</EmptyText>;
  const { tasks, quota } = schedules;
  const used = String(quota.used);
  return (
    <SettingsColumn>
      <SettingsHint>{t('panelHint')}</SettingsHint>
      <p className="font-semibold">
        {quota.cap === null ? t('quotaUnlimited', { used }) : t('quota', { used, cap: String(quota.cap) })}
      </p>
      {tasks.length === 0 && <EmptyText>{t('empty')}</EmptyText>}
      {tasks.map(task => (
        <ScheduleTaskCard key={task.id} appId={appId} task={task} onChanged={reload} />
      ))}
    </SettingsColumn>
  );
}
