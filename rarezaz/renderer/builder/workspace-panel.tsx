/*
 * Shows the content of the tab that is open, picked from a table of components that all take the
 * same props. The tabs read from two sources: `workspace`, a copy of the service's data, and
 * `loaded`, the draft's spec. Changes go back the same two ways, through `patch` and `patchApp`
 * for the copy and through `actions` for the draft. What concerns both, such as a new version with
 * another session mode, has to be applied to both, or the tabs disagree.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { fieldAt, isPlainRecord } from '#base/records.ts';
import { AppSettingsPage } from '#platform/builder-ui/settings/app-settings-page.tsx';
import { MembersPanel } from '#platform/builder-ui/settings/members/members-panel.tsx';
import { PublicSharingContext, RemixEnabledContext } from '#platform/builder-ui/settings/sharing/availability.ts';
import type { WorkspaceTab } from '#platform/builder-ui/workspace/builder-workspace-tabs.tsx';
import { loadSchedules } from '#platform/builder-ui/workspace/schedules/schedules-cache.ts';
import { SchedulesPanel } from '#platform/builder-ui/workspace/schedules/schedules-panel.tsx';
import { VersionHistoryPanel } from '#platform/builder-ui/workspace/versions/version-history-panel.tsx';
import { EmptyText } from '#platform/ui-kit/controls/shell-parts.tsx';
import type { RuntimeAppearanceReply } from '#rarezaz/shared/app-console.ts';
import { invokeHost, logFailure, tellHost } from '#rarezaz/shared/invoke-host.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';
import { LoadFailure } from './load-failure.tsx';
import type { LoadedDraft } from './preview/load-draft.ts';
import type { BuilderDraft, DraftActions } from './use-builder-draft.ts';
import type { WorkspaceState } from './use-service-data.ts';

export interface WorkspacePanelProps {
  readonly tab: Exclude<WorkspaceTab, 'build'>;
  readonly appId: string;
  readonly draft: BuilderDraft;
  readonly loaded: LoadedDraft;
  readonly actions: DraftActions;
  readonly workspace: WorkspaceState;
  /** The Builder is working on the draft. */
  readonly isBuilding: boolean;
  readonly webBuilderUrl: string;
  readonly setRoute: SetRoute;
}

/** The content of a tab other than Build. */
export function WorkspacePanel(props: WorkspacePanelProps): ReactNode {
  const Panel = PANELS[props.tab];
  return <Panel {...props} />;
}

/**
 * A tab without an entry here is a type error. The table may stand below `WorkspacePanel`, which
 * reads it only when it renders.
 */
const PANELS: Readonly<Record<WorkspacePanelProps['tab'], (props: WorkspacePanelProps) => ReactNode>> = {
  versions: VersionsTab,
  schedules: ({ appId }) => <SchedulesPanel appId={appId} />,
  members: MembersTab,
  settings: SettingsTab,
};

function VersionsTab({ appId, draft, actions, workspace, isBuilding }: WorkspacePanelProps): ReactNode {
  // The key mounts the panel anew after each `builder.open`, so that none of its state outlives
  // the draft it belonged to. Both version numbers are null until the workspace has loaded.
  return (
    <VersionHistoryPanel
      key={draft.openCounter}
      open
      appId={appId}
      currentVersionNumber={workspace.data?.currentVersionNumber ?? null}
      publishedVersionNumber={workspace.data?.publishedVersionNumber ?? null}
      thumbnails={false}
      canRollBack={!isBuilding}
      onPublished={publishedVersionNumber => {
        // The number is a field of the workspace and `published` one of the app inside it, hence
        // two patches.
        workspace.patch({ publishedVersionNumber });
        workspace.patchApp({ published: true });
      }}
      onBranched={() => {
        // The draft, the workspace and the cached schedules are separate copies, and each may be
        // stale now. The reopened draft has a higher `openCounter`, which also remounts this
        // panel.
        actions.reopen();
        workspace.refresh();
        void loadSchedules(appId);
      }}
    />
  );
}

function MembersTab({ appId, loaded, workspace }: WorkspacePanelProps): ReactNode {
  // There are no roles to offer while the draft isn't loaded, or if its spec declares none.
  return (
    <MembersPanel
      appId={appId}
      roles={(loaded.kind === 'loaded' && loaded.spec.access?.roles) || []}
      onRequestsChange={memberRequests => workspace.patchApp({ memberRequests })}
      onOwnerRolesChange={ownerRoles => workspace.patchApp({ ownerRoles })}
    />
  );
}

function SettingsTab(props: WorkspacePanelProps): ReactNode {
  const { appId, loaded, actions, workspace, webBuilderUrl, setRoute } = props;
  const t = useTranslations('rarezaz.builder');
  const { data, error, refresh } = workspace;
  // Without data and error, the first fetch hasn't finished. A later fetch that fails keeps the
  // earlier data, so the settings stay on screen.
  if (!data && error === undefined) return <EmptyText>{t('workspaceLoading')}</EmptyText>;
  if (!data) return <LoadFailure text={t('workspaceFailed', { error: error ?? '' })} onRetry={refresh} />;

  function applyRuntimeAppearance(reply: RuntimeAppearanceReply): Promise<void> {
    if (reply.version) workspace.patch({ currentVersionNumber: reply.version.versionNumber });
    // Passes a function rather than an edited `loaded.spec`, because `editSpec` waits for a
    // running open and then edits the newest spec. An edit of the one on screen could undo an
    // update that isn't shown yet.
    return actions.editSpec(spec => withRuntimeAppearance(spec, reply));
  }

  async function leaveDeletedApp(): Promise<void> {
    // A failure is only logged, so the user leaves the deleted app's screen in either case.
    await invokeHost('apps.remove', { appId }).catch(logFailure('removing the deleted app'));
    setRoute('/');
  }

  // If the draft isn't loaded, the page gets the fallbacks: "multi", not locked, and no scheme.
  const spec = loaded.kind === 'loaded' ? loaded.spec : undefined;
  return (
    <PublicSharingContext value={data.publicSharing}>
      <RemixEnabledContext value={data.remixEnabled}>
        <AppSettingsPage
          app={data.app}
          ownerUsername={data.ownerUsername}
          onPatch={workspace.patchApp}
          onPublish={() => tellHost('shell.openExternal', { url: `${webBuilderUrl}?panel=publish` })}
          onDeleted={() => void leaveDeletedApp()}
          runtimeAppearance={{
            sessionMode: spec?.session?.mode === 'single' ? 'single' : 'multi',
            sessionModeLocked: spec?.session?.modeSource === 'user',
            shellScheme: spec?.meta.shell?.scheme ?? null,
          }}
          onRuntimeAppearance={applyRuntimeAppearance}
        />
      </RemixEnabledContext>
    </PublicSharingContext>
  );
}

function withRuntimeAppearance(spec: unknown, { session, shell }: RuntimeAppearanceReply): unknown {
  const meta = fieldAt(spec, 'meta');
  // The cast below relies on this check. A spec without a plain `meta` stays as it is.
  if (!isPlainRecord(meta)) return spec;
  // Takes the old values out first, so that one missing from the reply is removed, not kept:
  // `session: { mode: 'single' }` and a reply without `session` give a spec without it. It builds
  // new objects because `loadDraft` runs again only for another spec object.
  const { session: _session, ...rest } = spec as Record<string, unknown>;
  const { shell: _shell, ...restMeta } = meta;
  return { ...rest, ...(session && { session }), meta: { ...restMeta, ...(shell && { shell }) } };
}
