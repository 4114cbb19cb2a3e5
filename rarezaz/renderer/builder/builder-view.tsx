import { Activity, type ReactNode, useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { BuilderChatPanel } from '#platform/builder-ui/chat/builder-chat-panel.tsx';
import type { BuilderTurnEnd } from '#platform/builder-ui/chat/turn/builder-chat.ts';
import { BuilderWorkspaceTabs, type WorkspaceTab } from '#platform/builder-ui/workspace/builder-workspace-tabs.tsx';
import { useDebugMode } from '#platform/ui-kit/controls/debug-mode.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { EmptyText, ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';
import { BackTitleBar } from '#platform/ui-kit/controls/title-bar.tsx';
import { type NewAppPrompt, takeNewAppPrompt } from '#platform/ui-kit/new-app-prompt.ts';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, tellHost } from '#rarezaz/shared/invoke-host.ts';
import { builderTransport } from '../host/builder-transport.ts';
import { useCloudMe } from '../host/cloud-me.ts';
import { useTierAccess } from '../host/tier-access.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';
import { BuilderStatusBar } from './builder-status-bar.tsx';
import { BuilderTitleBar } from './builder-title-bar.tsx';
import { LoadFailure } from './load-failure.tsx';
import type { LoadedDraft } from './preview/load-draft.ts';
import { PreviewColumn } from './preview/preview-column.tsx';
import type { RunAction } from './preview/run-button.tsx';
import { SessionMenu, useBuilderSessions } from './session-menu.tsx';
import { type BuilderDraft, type DraftActions, useBuilderDraft } from './use-builder-draft.ts';
import { useAppWorkspace, useSchedulesBadge } from './use-service-data.ts';
import { WorkspacePanel, type WorkspacePanelProps } from './workspace-panel.tsx';

export interface BuilderViewProps {
  readonly appId: string;
  /** Undefined for the app's current Builder session. */
  readonly sessionId: string | undefined;
  readonly cloud: CloudStatus;
  readonly setInstallResult: (result: InstallResult) => void;
  readonly onBack: () => void;
  readonly setRoute: SetRoute;
}

/** The Builder screen of one app and session: chat, live preview and the workspace tabs. */
export function BuilderView(props: BuilderViewProps): ReactNode {
  const { appId, sessionId, onBack } = props;
  const t = useTranslations('rarezaz.builder');
  const [firstPrompt] = useState(() => takeNewAppPrompt(appId));
  const { draft, loaded, failure, actions } = useBuilderDraft(appId, sessionId);
  return (
    <div className="host-chrome flex min-h-0 flex-1 flex-col">
      {draft && failure === undefined ? (
        <OpenBuilder {...props} {...{ draft, loaded, actions, firstPrompt }} />
      ) : (
        <>
          <BackTitleBar label={t('myApps')} onBack={onBack} />
          {failure === undefined ? (
            <EmptyText>{t('loading')}</EmptyText>
          ) : (
            <ShellBanner className="m-6">{failure}</ShellBanner>
          )}
        </>
      )}
    </div>
  );
}

interface OpenBuilderProps extends BuilderViewProps {
  readonly draft: BuilderDraft;
  readonly loaded: LoadedDraft;
  readonly actions: DraftActions;
  readonly firstPrompt: NewAppPrompt | undefined;
}

function OpenBuilder(props: OpenBuilderProps): ReactNode {
  const { appId, cloud, setInstallResult, onBack, setRoute, draft, loaded, actions, firstPrompt } = props;
  const { opened } = draft;
  const t = useTranslations('rarezaz.builder');
  const dismissLabel = useTranslations('rarezaz.launcher')('dismiss');
  const signInLabel = useTranslations('rarezaz.account')('signIn');
  const [tab, setTab] = useState<WorkspaceTab>('build');
  const [visitedTabs, setVisitedTabs] = useState<readonly WorkspacePanelProps['tab'][]>([]);
  const [isBuilding, setIsBuilding] = useState(opened.liveTurnActive);
  const [unsentPrompt, setUnsentPrompt] = useState(firstPrompt?.prompt);
  const [tokenStats, setTokenStats] = useState(opened.initialTokenStats);
  const [failure, setFailure] = useState<string>();
  const report = (error: Error) => setFailure(error.message);
  useEffect(() => {
    if (cloud.loggedIn) setFailure(undefined);
  }, [cloud.loggedIn]);
  const isAdmin = useCloudMe(cloud.loggedIn)?.role === 'admin';
  const isDebugging = useDebugMode() && isAdmin;
  const workspace = useAppWorkspace(appId, cloud.loggedIn);
  const schedules = useSchedulesBadge(appId, cloud.loggedIn, tab === 'schedules');
  const [tierAccess, refreshTierAccess] = useTierAccess(cloud);
  const sessions = useBuilderSessions(appId, opened.builderSession);
  const signedOutText = cloud.loggedIn ? undefined : t('signedOut');
  const webBuilderUrl = `${cloud.baseUrl}/build/${encodeURIComponent(appId)}`;

  const isWebApp = opened.target === 'web';
  const run: RunAction = {
    disabledReason:
      isWebApp || opened.app.compatible ? undefined : t('needsHost', { version: opened.app.minHostVersion }),
    start() {
      setFailure(undefined);
      if (isWebApp) tellHost('shell.openExternal', { url: opened.landingUrl });
      else openDraft().catch(report);
    },
  };

  async function openDraft(): Promise<void> {
    const { windowId } = await invokeHost('apps.openWindow', { appId, unlessOld: true });
    if (windowId !== null) return;
    // Asks to close the window that keeps an older draft. The Builder may have named the app since it was opened.
    const app = { ...opened.app, name: workspace.data?.app.name || opened.app.name };
    setInstallResult({ ok: true, app, withheld: [], hasOldWindow: true });
  }

  function selectTab(next: WorkspaceTab): void {
    setTab(next);
    if (next !== 'build' && !visitedTabs.includes(next)) setVisitedTabs([...visitedTabs, next]);
  }

  function onTurnEnd(end: BuilderTurnEnd): void {
    actions.catchUpWithTurn(end);
    for (const refresh of [refreshTierAccess, workspace.refresh, schedules.refresh]) refresh();
  }

  return (
    <>
      <BuilderTitleBar app={workspace.data?.app} {...{ opened, run, webBuilderUrl, isAdmin, onBack }}>
        <BuilderWorkspaceTabs
          tab={tab}
          onSelectTab={selectTab}
          currentVersionNumber={workspace.data?.currentVersionNumber ?? null}
          scheduleCount={schedules.count}
          schedulesAlertCount={schedules.alertCount}
          memberRequests={workspace.data?.app.memberRequests ?? 0}
        />
      </BuilderTitleBar>
      {signedOutText && (
        <ShellBanner tone="warning" className="m-3 shrink-0">
          <div className="flex items-center justify-between gap-3">
            {signedOutText}
            <ShellButton variant="accent" size="sm" onClick={() => invokeHost('cloud.login').catch(report)}>
              {signInLabel}
            </ShellButton>
          </div>
        </ShellBanner>
      )}
      {failure && (
        <ShellBanner className="m-3 shrink-0" onDismiss={() => setFailure(undefined)} dismissLabel={dismissLabel}>
          {failure}
        </ShellBanner>
      )}
      {/* Hidden rather than unmounted, so that unsaved texts stay. Each visit runs the effects that load a panel. */}
      {visitedTabs.map(each => (
        <main key={each} hidden={each !== tab} className="shell-scroller flex min-h-0 flex-1 flex-col">
          <Activity mode={each === tab && cloud.loggedIn ? 'visible' : 'hidden'}>
            <WorkspacePanel
              tab={each}
              {...{ appId, draft, loaded, actions, workspace, isBuilding, webBuilderUrl, setRoute }}
            />
          </Activity>
        </main>
      ))}
      {/* Not in an `Activity`, so that a running turn continues under the other tabs. */}
      <main hidden={tab !== 'build'} className="flex min-h-0 flex-1">
        <div className="flex w-[min(380px,50%)] shrink-0 flex-col border-r">
          <SessionMenu appId={appId} sessions={sessions} setRoute={setRoute} />
          {opened.historyFailure === undefined ? (
            <BuilderChatPanel
              key={opened.builderSession.id}
              transport={builderTransport}
              appId={appId}
              sessionId={opened.builderSession.id}
              initialMessages={opened.initialMessages}
              liveTurnActive={opened.liveTurnActive}
              initialTokenStats={opened.initialTokenStats}
              initialModelTier={firstPrompt?.modelTier ?? opened.modelTier}
              tierAccess={tierAccess.tiers}
              creditBalanceMicro={tierAccess.creditBalanceMicro}
              showRaw={isDebugging}
              disabledReason={signedOutText}
              autoStartPrompt={unsentPrompt}
              onAutoStarted={() => setUnsentPrompt(undefined)}
              onSpecUpdated={actions.updateSpec}
              onSessionRenamed={sessions.renameCurrent}
              onTurnDone={actions.syncFromCloud}
              onTurnEnd={onTurnEnd}
              onTokenStats={setTokenStats}
              onWorkingChange={setIsBuilding}
            />
          ) : (
            <LoadFailure
              text={t('historyFailed', { error: opened.historyFailure })}
              onRetry={() => actions.reload().catch(report)}
            />
          )}
        </div>
        <PreviewColumn
          opened={opened}
          rawSpec={draft.spec}
          loaded={loaded}
          warnings={draft.warnings}
          withheld={draft.withheld}
          onAllow={() => actions.askForRights().catch(report)}
          previewCounter={draft.previewCounter}
          onRefresh={actions.restartPreview}
          app={workspace.data?.app}
          {...{ isDebugging, run }}
        />
      </main>
      <BuilderStatusBar workspace={workspace.data} {...{ draft, loaded, tokenStats, isDebugging }} />
    </>
  );
}
