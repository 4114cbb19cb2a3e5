import { type ReactNode, useCallback, useState } from 'react';
import { BatchedItems } from '#app-renderer/widgets/batched-items.tsx';
import { AppPanel, type AppPanelProps } from './app-panel.tsx';
import { LauncherAppRow } from './app-row.tsx';
import type { LauncherRow } from './launcher-rows.ts';

interface AppListProps extends Omit<AppPanelProps, 'row' | 'busy'> {
  readonly rows: readonly LauncherRow[];
  readonly busyId: string | null;
}

/** The rows, of which at most one is open. */
export function AppList({ rows, busyId, ...panel }: AppListProps): ReactNode {
  const [openId, setOpenId] = useState<string>();
  const toggle = useCallback((id: string) => setOpenId(open => (open === id ? undefined : id)), []);
  return (
    <ul className="rounded-2xl border bg-shell-surface">
      <BatchedItems items={rows.map(row => ({ key: row.id, row }))} spacer="li" pinnedKey={openId}>
        {({ key, row }, _index, position) => (
          <LauncherAppRow key={key} row={row} open={key === openId} onToggle={toggle} {...position}>
            {key === openId && <AppPanel row={row} busy={key === busyId} {...panel} />}
          </LauncherAppRow>
        )}
      </BatchedItems>
    </ul>
  );
}
