import {
  type Context,
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useMemo,
  useSyncExternalStore,
} from 'react';
import { useTranslations } from 'use-intl';
import type { Translator } from '#i18n/translator.ts';
import { canViewPage, type PageAccessViewer } from '#platform/dsl/access/page-access.ts';
import type { AccessSubject } from '#platform/dsl/document/access-schema.ts';
import type { QuerySpec } from '#platform/dsl/document/data.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import type { Navigate, PageActionDeps } from '../actions/action-deps.ts';
import { createNavigator } from '../actions/navigator.ts';
import type { QueryManager } from '../queries/query-manager.ts';
import type { RuntimeMode, Scheduler } from '../scheduler/scheduler.ts';
import type { RuntimeRecord, RuntimeStore } from '../state/store.ts';
import type { AssetUrlRequest, RuntimeTransport } from '../transport/transport.ts';

/** The user who is viewing the app. */
export interface PageViewer extends PageAccessViewer {
  /** Null for an anonymous user. */
  readonly id: string | null;
  readonly name: string | null;
  readonly avatar: string | null;
  readonly roles: readonly string[];
}

/** The host's own UI around an app's page. */
export interface HostChrome {
  readonly toolbarLeading?: ReactNode;
  readonly toolbarTrailing?: ReactNode;
  /** A pane at the right-hand side. */
  readonly inspector?: ReactNode;
  readonly onInspectorClose?: () => void;
  readonly statusTrailing?: ReactNode;
}

/** The session information available to a page's components. */
export interface RuntimeInfo {
  readonly appId: string;
  /** Static previews have none. */
  readonly sessionId?: string | undefined;
  readonly collectionNames: ReadonlySet<string>;
  readonly querySpecs: Readonly<Record<string, QuerySpec>>;
  /** Runs once in a session's lifetime, before the first page's `onMount`. */
  readonly sessionOnCreate?: ActionList | undefined;
  /** The version whose assets are shown. */
  readonly assetVersionId?: string | undefined;
  readonly cdnAssetUrls?: AssetUrlRequest['cdnAssetUrls'];
  readonly usesNow: boolean;
  readonly mode: RuntimeMode;
  /** When true, neither actions nor chat turns run. */
  readonly readOnly: boolean;
  /** The keys of the app's pages, in order. */
  readonly pages: readonly string[];
  readonly transport: RuntimeTransport;
  /** Handles navigation targets outside the app. */
  readonly navigate?: Navigate | undefined;
  readonly hostSidebarHeader?: ReactNode;
  readonly hostChrome?: HostChrome | undefined;
  readonly viewer: PageViewer | null;
  readonly pageAccess?: Readonly<Record<string, AccessSubject>> | undefined;
  /** Aborted when the page unmounts. */
  readonly signal: AbortSignal;
  /** Returns the render context for the store's current data. */
  readonly renderContext: () => EvalContext;
}

export const RuntimeStoreContext = createContext<RuntimeStore | null>(null);
export const QueryManagerContext = createContext<QueryManager | null>(null);
export const SchedulerContext = createContext<Scheduler | null>(null);
export const RuntimeContext = createContext<RuntimeInfo | null>(null);

/** The default viewer, provided by a surrounding page. */
export const ViewerContext = createContext<PageViewer | null>(null);
export const useViewer = (): PageViewer | null => useContext(ViewerContext);

function useRequired<T>(context: Context<T | null>, message: string): T {
  const value = useContext(context);
  if (value === null) throw new Error(message);
  return value;
}

export const useRuntimeStoreApi = (): RuntimeStore => useRequired(RuntimeStoreContext, 'RuntimeStoreContext missing');
export const useQueryManager = (): QueryManager => useRequired(QueryManagerContext, 'QueryManagerContext missing');
export const useRuntime = (): RuntimeInfo => useRequired(RuntimeContext, 'RuntimeProvider missing');
export const useScheduler = (): Scheduler =>
  useRequired(SchedulerContext, 'useScheduler called outside RuntimeProvider');

/** Subscribes to a slice of the store. The component re-renders when the selected value changes. */
export function useRuntimeStore<T>(select: (record: RuntimeRecord) => T): T {
  const { subscribe, getState } = useRuntimeStoreApi();
  return useSyncExternalStore(subscribe, () => select(getState()));
}

/** Subscribes to the render context: a new object whenever something that expressions may read has changed. */
export function useEvalContext(): EvalContext {
  const { renderContext } = useRuntime();
  return useSyncExternalStore(useRuntimeStoreApi().subscribe, renderContext);
}

/** Whether the viewer may open a page. Always true outside a runtime. */
export function useCanViewPage(): (page: string) => boolean {
  const { pageAccess, viewer } = useContext(RuntimeContext) ?? {};
  return useCallback(page => canViewPage(pageAccess, page, viewer), [pageAccess, viewer]);
}

export function useActionDeps(): PageActionDeps {
  const store = useRuntimeStoreApi();
  const qm = useQueryManager();
  const {
    appId,
    sessionId,
    transport,
    signal,
    pages,
    assetVersionId,
    cdnAssetUrls,
    navigate: hostNavigate,
  } = useRuntime();
  const t = useTranslations('runtime') as Translator;
  // Not on the whole runtime record: it changes with the host's chrome, and every node re-renders for new deps.
  return useMemo(() => {
    const navigate = createNavigator({
      pages,
      storeApi: store,
      transport,
      appId,
      assetVersionId,
      cdnAssetUrls,
      hostNavigate,
    });
    return { store, qm, appId, sessionId, transport, t, signal, navigate };
  }, [store, qm, appId, sessionId, transport, t, signal, pages, assetVersionId, cdnAssetUrls, hostNavigate]);
}
