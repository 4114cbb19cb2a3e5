import { type ReactNode, useEffect } from 'react';
import { useVersionActions } from './use-version-actions.ts';
import { useVersionHistory } from './use-version-history.ts';
import { VersionList } from './version-list.tsx';

export interface VersionHistoryPanelProps {
  readonly open: boolean;
  readonly appId: string;
  readonly currentVersionNumber: number | null;
  readonly publishedVersionNumber: number | null;
  readonly onPublished: (versionNumber: number) => void;
  /** The draft was rolled back. Remount the panel to show the new version. */
  readonly onBranched: () => void;
  readonly thumbnails?: boolean;
  /** False while the Builder is working: its next step would overwrite the draft. */
  readonly canRollBack?: boolean;
}

/** Lists an app's versions, to publish one or roll back to it. */
export function VersionHistoryPanel(props: VersionHistoryPanelProps): ReactNode {
  const {
    open,
    appId,
    currentVersionNumber,
    publishedVersionNumber,
    onPublished,
    onBranched,
    thumbnails = true,
    canRollBack = true,
  } = props;
  const history = useVersionHistory(appId);
  const actions = useVersionActions(appId, history.versions?.[0], onPublished, onBranched);
  const { refresh } = history;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a turn or a saved setting has made a new version
  useEffect(() => {
    if (open) void refresh();
  }, [open, refresh, currentVersionNumber]);
  if (!open) return null;
  const shown = { currentVersionNumber, publishedVersionNumber, thumbnails, canRollBack };
  return <VersionList {...{ appId, history, actions }} {...shown} />;
}
