import { type ReactNode, useEffect, useMemo } from 'react';
import { useTranslations } from 'use-intl';
import { AppRunner } from '#app-renderer/app-runner.tsx';
import { resolveSessionsMode } from '#platform/dsl/document/rarezaz.ts';
import type { PageViewer } from '#platform/runtime/react/runtime-hooks.ts';
import { BackButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { TitleBar, TitleBarGroup, TitleSeparator } from '#platform/ui-kit/controls/title-bar.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import { tellHost } from '#rarezaz/shared/invoke-host.ts';
import { useCloudMe } from '../host/cloud-me.ts';
import { createRarezazBridge } from '../host/rarezaz-bridge.ts';
import { rarezazRuntimeTransport } from '../host/runtime-transport.ts';
import { UpgradeBanner } from '../updater/upgrade-banner.tsx';
import type { ReadyApp } from './loaded-app.ts';
import { sessionPickerPlace } from './session-picker-place.ts';
import { SessionSidebarList } from './session-sidebar-list.tsx';
import { SessionSwitcher } from './session-switcher.tsx';

export interface RunningAppProps {
  readonly app: ReadyApp;
  readonly isStandalone: boolean;
  readonly onBack: () => void;
  readonly reload: () => void;
  /** Without an id, the host picks the session. */
  readonly openSession: (sessionId?: string) => void;
}

export function RunningApp({ app, isStandalone, onBack, reload, openSession }: RunningAppProps): ReactNode {
  const { opened, spec, degradedCount } = app;
  const { session, sessions } = opened;
  const { id: appId, name, minHostVersion } = opened.app;
  const viewer = useViewerRecord(app);
  const bridge = useMemo(() => (isStandalone ? createRarezazBridge(appId) : undefined), [isStandalone, appId]);

  const mode = resolveSessionsMode(spec.meta.rarezaz, spec.session?.mode);
  const pickerPlace = sessionPickerPlace(mode, isStandalone);
  const picker = { appId, current: session, sessions, onOpen: openSession, onChanged: reload };

  const windowTitle = mode === 'documents' && session.name ? `${session.name} — ${name}` : name;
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
          initialActivities={opened.initialActivities}
          transport={rarezazRuntimeTransport}
          navigate={openOutside}
          refresh={reload}
          viewerKind="creator"
          viewer={viewer}
          rarezazBridge={bridge}
          sidebarHeader={pickerPlace === 'app-sidebar' ? <SessionSidebarList {...picker} /> : undefined}
          hostChrome={
            pickerPlace === 'app-toolbar' ? { toolbarLeading: <SessionSwitcher {...picker} align="left" /> } : undefined
          }
        />
      </div>
    </div>
  );
}

interface AppTitleBarProps extends Pick<RunningAppProps, 'onBack'> {
  readonly name: string;
  readonly children: ReactNode;
}

function AppTitleBar({ name, onBack, children }: AppTitleBarProps): ReactNode {
  const t = useTranslations('rarezaz.run');
  return (
    <TitleBar>
      <TitleBarGroup>
        <BackButton label={t('back')} onClick={onBack} />
      </TitleBarGroup>
      <TitleSeparator />
      <AppIcon name={name} className="size-5" rounded="rounded-[6px]" textClassName="text-[10px]" />
      <h1 className="min-w-0 truncate font-semibold text-[13px]">{name}</h1>
      <TitleBarGroup className="ml-auto">{children}</TitleBarGroup>
    </TitleBar>
  );
}

/** Apps can only navigate away by opening an http(s) URL in the browser. */
const openOutside = (target: string): void => {
  if (/^https?:/i.test(target)) tellHost('shell.openExternal', { url: target });
};

/** On their own device the user has all of the app's roles. */
function useViewerRecord({ spec, opened }: ReadyApp): PageViewer {
  const user = useCloudMe(true);
  const { provenance } = opened.app;
  return useMemo(() => toViewer(user, provenance, spec.access?.roles), [user, provenance, spec]);
}

const toViewer = (
  user: CloudUser | null,
  provenance: string,
  roles: readonly { readonly id: string }[] = [],
): PageViewer => ({
  kind: 'user',
  id: user?.id ?? null,
  name: user?.displayName ?? user?.username ?? null,
  avatar: user?.avatarUrl ?? null,
  isOwner: provenance === 'own' || provenance === 'local',
  roles: roles.map(({ id }) => id),
});
