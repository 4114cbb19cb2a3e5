import { type ReactNode, useMemo } from 'react';
import { useTranslations } from 'use-intl';
import { useUiLocale } from '#i18n/use-ui-locale.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { valueReferencesIdentifier } from '#platform/dsl/expression/references.ts';
import type { Navigate } from '#platform/runtime/actions/navigator.ts';
import { createQueryManager } from '#platform/runtime/queries/query-manager.ts';
import { PendingInvokeResumer } from '#platform/runtime/react/pending-invoke-resumer.tsx';
import {
  type HostChrome,
  type PageViewer,
  useRuntimeStore,
  useRuntimeStoreApi,
  useViewer,
} from '#platform/runtime/react/runtime-hooks.ts';
import { captureTimeZone, RuntimeProvider } from '#platform/runtime/react/runtime-provider.tsx';
import type { RuntimeMode } from '#platform/runtime/scheduler/scheduler.ts';
import { type Activity, type AgentMessage, createRuntimeStore } from '#platform/runtime/state/store.ts';
import { browserRuntimeTransport } from '#platform/runtime/transport/browser-transport.ts';
import type { AssetUrlRequest, RuntimeTransport, SessionState } from '#platform/runtime/transport/transport.ts';
import { DialogHost } from '#platform/ui-kit/controls/dialogs.tsx';
import { ToastStack } from '#platform/ui-kit/controls/toast-stack.tsx';
import { ErrorBoundary } from '#platform/ui-kit/error-boundary.tsx';
import { type AppLocale, AppLocaleContext, resolveAppLocale } from './context/app-locale.ts';
import type { RarezazBridge } from './host/rarezaz-bridge.ts';
import { RarezazBridgeSync } from './host/rarezaz-bridge-sync.tsx';
import { RarezazTargetContext } from './host/rarezaz-target.ts';
import { AppCrash } from './session/app-crash.tsx';
import { PageRouter } from './session/page-router.tsx';
import { SandboxBootingIndicator } from './session/sandbox-booting-indicator.tsx';
import { useFreshData, useSessionCount, useStateSaving } from './session/session-effects.ts';
import { useSessionRuntime } from './session/session-runtime.ts';
import { ThemeScopeRoot } from './tree/theme-scope-root.tsx';

export interface AppRunnerProps {
  readonly spec: AppSpec;
  readonly appId: string;
  readonly sessionId: string;
  /** Absent means the browser's, over the web routes of the service. */
  readonly transport?: RuntimeTransport | undefined;
  /** Takes targets that lead out of the app. */
  readonly navigate?: Navigate | undefined;
  /** Loads the app again. */
  readonly refresh?: (() => void) | undefined;
  /** What the session starts with. Read when the session is first shown, never after. */
  readonly initialState?: SessionState | undefined;
  readonly initialMessages?: readonly AgentMessage[] | undefined;
  /** Turns of agents that were running when the session was saved. */
  readonly initialActivities?: readonly Activity[] | undefined;
  /** A published version on view. Its assets are shown. */
  readonly viewingVersion?: { readonly id: string } | null | undefined;
  /** The version whose assets are shown otherwise. */
  readonly specVersionId?: string | null | undefined;
  readonly cdnAssetUrls?: AssetUrlRequest['cdnAssetUrls'];
  /** Takes the place of the language that the app's document and the host's language give. */
  readonly appLocale?: AppLocale | undefined;
  /** Who looks at the app. Absent means the viewer of the surrounding page. */
  readonly viewer?: PageViewer | null | undefined;
  /** Who looks, in the words of usage analytics. Without it nothing is counted. */
  readonly viewerKind?: string | undefined;
  readonly mode?: RuntimeMode | undefined;
  /** For desktop apps. */
  readonly rarezazBridge?: RarezazBridge | undefined;
  /** Stands at the head of the app's own sidebar. */
  readonly sidebarHeader?: ReactNode;
  readonly hostChrome?: HostChrome | undefined;
  /** Stands above the page, in the app's look. */
  readonly versionBanner?: ReactNode;
}

/** Runs one session of an app in the page: its data, its language, its look and the page that it shows. */
export function AppRunner(props: AppRunnerProps): ReactNode {
  return Object.keys(props.spec.pages).length === 0 ? <NoPages /> : <RunningApp {...props} />;
}

function NoPages(): ReactNode {
  const t = useTranslations('appRunner');
  return <p className="p-6 text-local-danger text-sm">{t('noPages')}</p>;
}

function RunningApp(props: AppRunnerProps): ReactNode {
  const { spec, appId, sessionId, transport = browserRuntimeTransport, mode = 'app', hostChrome } = props;
  const { initialState, initialMessages, viewingVersion, specVersionId, viewerKind, rarezazBridge } = props;
  const facts = useMemo(() => specFacts(spec), [spec]);
  // Above the boundary that catches failures of drawing, so that an app drawn again still has its state.
  const runtime = useSessionRuntime(sessionId, () => {
    const store = createRuntimeStore({ state: initialState, messages: initialMessages });
    captureTimeZone(store, mode);
    return { store, qm: createQueryManager(store, { appId, sessionId, querySpecs: facts.querySpecs, transport }) };
  });
  useFreshData(runtime);
  useStateSaving(runtime.store, sessionId, transport);
  useSessionCount(runtime.store, { appId, sessionId, viewerKind });

  const surroundingViewer = useViewer();
  const uiLocale = useUiLocale();
  const { i18n, target, rarezaz } = spec.meta;
  const ownLocale = useMemo(() => resolveAppLocale(i18n, [uiLocale]), [i18n, uiLocale]);
  const isDesktopApp = target === 'rarezaz';

  return (
    // The key parts what the components of one session remember from those of the next.
    <ErrorBoundary key={sessionId} fallback={caught => <AppCrash {...caught} />}>
      <RuntimeProvider
        appId={appId}
        sessionId={sessionId}
        {...facts}
        sessionOnCreate={spec.session?.onCreate}
        pageAccess={spec.access?.pages}
        assetVersionId={viewingVersion?.id ?? specVersionId ?? undefined}
        cdnAssetUrls={props.cdnAssetUrls}
        mode={mode}
        transport={transport}
        navigate={props.navigate}
        refresh={props.refresh}
        hostSidebarHeader={props.sidebarHeader}
        hostChrome={hostChrome}
        viewer={props.viewer === undefined ? surroundingViewer : props.viewer}
        store={runtime.store}
        queryManager={runtime.qm}
      >
        <AppLocaleContext value={props.appLocale ?? ownLocale}>
          <RarezazTargetContext value={isDesktopApp ? (rarezazBridge ?? NO_BRIDGE) : null}>
            {isDesktopApp && rarezazBridge && <RarezazBridgeSync bridge={rarezazBridge} rarezaz={rarezaz} />}
            <ThemeScopeRoot meta={spec.meta} variant="live" fills={hostChrome !== undefined}>
              <DialogHost>
                {props.versionBanner}
                <PageRouter pages={spec.pages} pageNames={facts.pages} hostChrome={hostChrome} />
                <PendingInvokeResumer activities={props.initialActivities} />
                <SessionToasts />
                {mode === 'app' && <SandboxBootingIndicator />}
              </DialogHost>
            </ThemeScopeRoot>
          </RarezazTargetContext>
        </AppLocaleContext>
      </RuntimeProvider>
    </ErrorBoundary>
  );
}

const NO_BRIDGE = {};

/** What the runtime needs to know of a document, worked out once for each. */
function specFacts(spec: AppSpec) {
  return {
    collectionNames: Object.keys(spec.data?.collections ?? {}),
    querySpecs: spec.data?.queries ?? {},
    pages: Object.keys(spec.pages),
    usesNow: valueReferencesIdentifier(spec, 'now'),
  };
}

function SessionToasts(): ReactNode {
  const toasts = useRuntimeStore(record => record.toasts);
  return <ToastStack toasts={toasts} onDismiss={useRuntimeStoreApi().getState().dismissToast} />;
}
