// The Builder's panels behind the real fetch shim, with the little state that the Builder screen keeps for them.
import '#rarezaz/renderer/styles.css';
import { type ComponentProps, type ComponentType, type ReactNode, useState } from 'react';
import { IntlProvider } from 'use-intl';
import type { MessageCatalog } from '#i18n/locale-messages.ts';
import type { UiLocale } from '#i18n/locales.ts';
import { useServiceCopy } from '#platform/builder-ui/api/service-copy.ts';
import { AppSettingsPage } from '#platform/builder-ui/settings/app-settings-page.tsx';
import { MembersPanel } from '#platform/builder-ui/settings/members/members-panel.tsx';
import { PublicSharingContext, RemixEnabledContext } from '#platform/builder-ui/settings/sharing/availability.ts';
import { BuilderWorkspaceTabs } from '#platform/builder-ui/workspace/builder-workspace-tabs.tsx';
import { EnvSpecPanel } from '#platform/builder-ui/workspace/env-spec-panel.tsx';
import { SchedulesPanel } from '#platform/builder-ui/workspace/schedules/schedules-panel.tsx';
import { VersionHistoryPanel } from '#platform/builder-ui/workspace/versions/version-history-panel.tsx';
import { DialogHost } from '#platform/ui-kit/controls/dialogs.tsx';
import { setPublicBaseUrl } from '#platform/ui-kit/public-base-url.ts';
import { installCloudFetchShim } from '#rarezaz/renderer/host/cloud-fetch.ts';
import type { AppWorkspace, RuntimeAppearanceReply } from '#rarezaz/shared/app-console.ts';
import type { CloudProxyRequest, CloudProxyResponse } from '#rarezaz/shared/cloud.ts';
import { createScriptedBridge } from '#test/fakes/scripted-bridge.ts';

/** The host's cloud proxy, exposed by the test. */
declare function proxyCloudRequest(request: CloudProxyRequest): Promise<CloudProxyResponse>;

/**
 * One object for the life of the page, changed in place. `PanelStage.addApp` resets `callbacks`
 * and `clipboard` but leaves `fetches` running, so a test has to compare two readings of the count
 * and can't expect it to start at 0.
 */
export const observed = {
  /** The name and arguments of each call of a callback prop. */
  callbacks: [] as unknown[][],
  /** Counted synchronously, so that a test can tell that a timer has sent nothing. */
  fetches: 0,
  clipboard: '',
};

// Sends the shim's requests out of the page to the function that `PanelStage.start` exposes. The
// arrow looks the name up on each call, because this module loads before `exposeFunction` has run;
// passing the function itself would throw a ReferenceError here.
Object.assign(window, {
  kivoRarezaz: createScriptedBridge({ 'cloud.request': request => proxyCloudRequest(request) }),
});
// Installed before the counter below wraps `window.fetch`, so the counter is outermost and sees
// calls as the panels make them.
installCloudFetchShim();
const shimmedFetch = window.fetch;
window.fetch = (input, init) => {
  observed.fetches++;
  return shimmedFetch(input, init);
};
// The real clipboard is shared with the browsers of other test files.
navigator.clipboard.writeText = async text => {
  observed.clipboard = text;
};
setPublicBaseUrl('https://kivo.test');

/**
 * Each callback records its name before its arguments: a call `onSelectTab('x')` adds
 * `['onSelectTab', 'x']`. `onPatch` isn't among them because `SettingsTab` handles it.
 */
const CALLBACKS = Object.fromEntries(
  ['onSelectTab', 'onPublished', 'onBranched', 'onRequestsChange', 'onOwnerRolesChange', 'onPublish', 'onDeleted'].map(
    name => [name, (...args: unknown[]) => observed.callbacks.push([name, ...args])],
  ),
);

interface SettingsTabProps {
  readonly workspace: AppWorkspace;
  readonly onPublish: () => void;
  readonly onDeleted: () => void;
}

/**
 * Holds the app's record so that an edit shows up in the panel. `onPatch` gives `record.change` an
 * updater that lays the changed fields over the copy, and leaves an absent copy absent, together
 * with the write itself.
 */
function SettingsTab({ workspace, onPublish, onDeleted }: SettingsTabProps): ReactNode {
  const [app, record] = useServiceCopy(workspace.app);
  // Empty at first, which gives the fallbacks below: mode `multi`, not locked, no scheme. A reply
  // replaces the whole state, so one without `session` brings those session defaults back.
  const [{ session, shell }, setAppearance] = useState<RuntimeAppearanceReply>({});
  return (
    <PublicSharingContext value={workspace.publicSharing}>
      <RemixEnabledContext value={workspace.remixEnabled}>
        <AppSettingsPage
          app={app ?? workspace.app}
          ownerUsername={workspace.ownerUsername}
          onPatch={(fields, write) => record.change(before => before && { ...before, ...fields }, write)}
          onPublish={() => onPublish()}
          onDeleted={onDeleted}
          runtimeAppearance={{
            sessionMode: session?.mode ?? 'multi',
            sessionModeLocked: session?.modeSource === 'user',
            shellScheme: shell?.scheme ?? null,
          }}
          onRuntimeAppearance={async reply => setAppearance(reply)}
        />
      </RemixEnabledContext>
    </PublicSharingContext>
  );
}

const PANELS = { BuilderWorkspaceTabs, EnvSpecPanel, VersionHistoryPanel, SchedulesPanel, MembersPanel, SettingsTab };

export type PanelName = keyof typeof PANELS;
/**
 * Leaves out the props whose names begin with `on`, since functions don't survive the JSON in
 * `PanelStage.show`. For `SettingsTab` only `workspace` remains.
 */
export type PanelProps<Name extends PanelName> = Omit<ComponentProps<(typeof PANELS)[Name]>, `on${string}`>;

export interface PanelPageProps {
  readonly name: PanelName;
  readonly props: object;
  readonly locale: UiLocale;
  readonly messages: MessageCatalog;
}

/**
 * Rendering the same name again keeps the component type, and with it the panel's state; another
 * name mounts a new panel. `CALLBACKS` is spread last, so it wins over a prop of the same name.
 */
export function PanelPage({ name, props, locale, messages }: PanelPageProps): ReactNode {
  // The panels take different props, so the cast gives up checking here; `PanelStage.show` has
  // already checked them against the name.
  const Panel = PANELS[name] as ComponentType;
  return (
    <IntlProvider locale={locale} messages={messages}>
      <main data-shell-scheme="warm" className="h-full overflow-y-auto bg-shell-bg text-shell-fg">
        <DialogHost>
          <Panel {...props} {...CALLBACKS} />
        </DialogHost>
      </main>
    </IntlProvider>
  );
}
