/*
 * Renders one opened session of an app and puts the host's controls around it. The session
 * picker's place depends on the sessions mode, the kind of window and whether the page has a
 * WindowShell. `AppRunner` reports that last fact back through `onWindowShellChange`, so the
 * picker may move after the first render. A standalone window gets a bridge and a document title,
 * while the launcher adds a title bar with a way back. No session state is held here: choosing a
 * session or changing the list leaves through `openSession` and `reload`.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { AppRunner } from '#app-renderer/app-runner.tsx';
import { CompactAgentInspector } from '#app-renderer/chat/agent-inspector.tsx';
import { HostActivityButton, RunningAgentsHint } from '#app-renderer/chat/agent-status.tsx';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { resolveSessionsMode } from '#platform/dsl/document/rarezaz.ts';
import type { HostChrome, PageViewer } from '#platform/runtime/react/runtime-hooks.ts';
import { BackTitleBar, TitleBarGroup, TitleSeparator } from '#platform/ui-kit/controls/title-bar.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import type { AppViewer } from '#rarezaz/shared/installed-app.ts';
import { openOutside } from '../host/open-outside.ts';
import { createRarezazBridge } from '../host/rarezaz-bridge.ts';
import { rarezazRuntimeTransport } from '../host/runtime-transport.ts';
import { UpgradeBanner } from '../updater/upgrade-banner.tsx';
import type { ReadyApp } from './loaded-app.ts';
import { sessionPickerPlace } from './session-picker-place.ts';
import { SessionSidebarList } from './session-sidebar-list.tsx';
import { SessionSwitcher } from './session-switcher.tsx';
import { turnsToFollow } from './turns-to-follow.ts';

export interface RunningAppProps {
  readonly app: ReadyApp;
  readonly isStandalone: boolean;
  readonly onBack: () => void;
  /**
   * The picker's `onChanged`: runs after a rename, or after deleting a session other than the
   * current one.
   */
  readonly reload: () => void;
  /** Without an id, the host picks the session. */
  readonly openSession: (sessionId?: string) => void;
}

export function RunningApp({ app, isStandalone, onBack, reload, openSession }: RunningAppProps): ReactNode {
  const { opened, spec, degradedCount } = app;
  const { session, sessions } = opened;
  const { id: appId, name, minHostVersion, provenance } = opened.app;
  const viewer = useMemo(() => pageViewer(spec, provenance, opened.viewer), [spec, provenance, opened.viewer]);
  // The memo also keeps the start times steady. A turn without a pending record is given
  // `Date.now()`, which would move forward with each render.
  const activities = useMemo(() => turnsToFollow(spec, opened), [spec, opened]);
  const bridge = useMemo(() => (isStandalone ? createRarezazBridge(appId) : undefined), [isStandalone, appId]);

  const mode = resolveSessionsMode(spec.meta.rarezaz, spec.session?.mode);
  // True until the page reports otherwise. In "sidebar" mode the picker thus starts in the app's
  // sidebar, and moves to the toolbar or title bar once a page without a WindowShell says so.
  const [hasWindowShell, setHasWindowShell] = useState(true);
  const pickerPlace = sessionPickerPlace(mode, { isStandalone, hasWindowShell });
  // Shared by all three places, so that the picker acts the same wherever it is shown.
  const picker = { appId, current: session, sessions, onOpen: openSession, onChanged: reload };
  const toolbarLeading = pickerPlace === 'app-toolbar' && <SessionSwitcher {...picker} align="start" />;
  // Undefined for an app without agents. Spreading that into `hostChrome` adds nothing, so the
  // toolbar picker can still be shown alone.
  const agentChrome = useAgentChrome(app);
  // The same for all pages: a page would remount if its frame appeared after it.
  const hasHostChrome =
    agentChrome || sessionPickerPlace(mode, { isStandalone, hasWindowShell: false }) === 'app-toolbar';

  // In "documents" mode, a session "Budget" of the app "Notes" gives "Budget — Notes". A session
  // with no name, or an empty one, gives just "Notes".
  const windowTitle = mode === 'documents' && session.name ? `${session.name} — ${name}` : name;
  // In the launcher the title is left alone, since the document there is not the app's own.
  useEffect(() => {
    if (isStandalone) document.title = windowTitle;
  }, [isStandalone, windowTitle]);

  return (
    <div className={`flex min-h-0 flex-1 flex-col ${isStandalone ? '' : 'host-chrome'}`}>
      {!isStandalone && (
        <AppTitleBar name={name} onBack={onBack}>
          {pickerPlace === 'title-bar' && <SessionSwitcher {...picker} />}
        </AppTitleBar>
      )}
      <UpgradeBanner degradedCount={degradedCount} upgradeRequired={false} minHostVersion={minHostVersion} />
      {/* A size container, so that `cqh` in the app means the visible height. */}
      <div className="min-h-0 flex-1 overflow-auto [container-type:size]">
        <AppRunner
          spec={spec}
          appId={appId}
          sessionId={session.id}
          initialState={opened.initialState}
          initialMessages={opened.initialMessages}
          initialActivities={activities}
          transport={rarezazRuntimeTransport}
          navigate={openOutside}
          viewerKind="creator"
          viewer={viewer}
          rarezazBridge={bridge}
          sidebarHeader={pickerPlace === 'app-sidebar' ? <SessionSidebarList {...picker} /> : undefined}
          onWindowShellChange={setHasWindowShell}
          hostChrome={hasHostChrome ? { toolbarLeading, ...agentChrome } : undefined}
        />
      </div>
    </div>
  );
}

/** The activity views of an app that declares agents. */
function useAgentChrome({ spec: { agents } }: ReadyApp): HostChrome | undefined {
  // Must stay above the early return: hooks have to run in the same order on every render, also if
  // the agents change.
  const [open, setOpen] = useState(false);
  if (Object.keys(agents ?? {}).length === 0) return undefined;
  return {
    toolbarTrailing: <HostActivityButton open={open} onToggle={() => setOpen(!open)} />,
    inspector: open && <CompactAgentInspector agents={agents} />,
    onInspectorClose: () => setOpen(false),
    statusTrailing: <RunningAgentsHint />,
  };
}

interface AppTitleBarProps extends Pick<RunningAppProps, 'onBack'> {
  readonly name: string;
  readonly children: ReactNode;
}

function AppTitleBar({ name, onBack, children }: AppTitleBarProps): ReactNode {
  const t = useTranslations('rarezaz.run');
  return (
    <BackTitleBar label={t('back')} onBack={onBack}>
      <TitleSeparator />
      <AppIcon name={name} className="size-5" rounded="rounded-[6px]" textClassName="text-[10px]" />
      <h1 className="min-w-0 truncate font-semibold text-[13px]">{name}</h1>
      <TitleBarGroup className="ml-auto">{children}</TitleBarGroup>
    </BackTitleBar>
  );
}

/** On their own device the user has all of the app's roles. */
function pageViewer(spec: AppSpec, provenance: string, viewer: AppViewer): PageViewer {
  // Any other provenance makes the viewer a plain user, though one who still holds every role.
  const isOwner = provenance === 'own' || provenance === 'local';
  // `isOwner` and `roles` follow the spread, so they win over fields of the same name in `viewer`.
  // An app that declares no roles gives an empty list.
  return { kind: 'user', ...viewer, isOwner, roles: (spec.access?.roles ?? []).map(({ id }) => id) };
}
