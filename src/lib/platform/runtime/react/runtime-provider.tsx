import { type ReactNode, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { systemTimeZone } from '#base/time-zone.ts';
import { useUiLocale } from '#i18n/use-ui-locale.ts';
import type { QueryManager } from '../queries/query-manager.ts';
import { createRenderContext } from '../queries/render-context.ts';
import { createScheduler, type RuntimeMode } from '../scheduler/scheduler.ts';
import type { RuntimeStore } from '../state/store.ts';
import { browserRuntimeTransport } from '../transport/browser-transport.ts';
import type { RuntimeTransport } from '../transport/transport.ts';
import {
  type PageViewer,
  QueryManagerContext,
  RuntimeContext,
  type RuntimeInfo,
  RuntimeStoreContext,
  SchedulerContext,
} from './runtime-hooks.ts';

type Derived = 'collectionNames' | 'signal' | 'renderContext';
type Defaulted = 'querySpecs' | 'readOnly' | 'pages' | 'transport' | 'viewer';

export interface RuntimeProviderProps extends Omit<RuntimeInfo, Derived | Defaulted> {
  /** In declaration order. */
  collectionNames: readonly string[];
  querySpecs?: RuntimeInfo['querySpecs'] | undefined;
  readOnly?: boolean | undefined;
  pages?: readonly string[] | undefined;
  transport?: RuntimeTransport | undefined;
  viewer?: PageViewer | null | undefined;
  store: RuntimeStore;
  queryManager: QueryManager;
  children?: ReactNode;
}

const HEARTBEAT_MS = 1000;
/** No event tells that the system's time zone has changed. */
const TIME_ZONE_CHECK_MS = 10_000;
const NO_QUERIES = {};
const NO_PAGES: readonly string[] = [];

/** Provides one app session's runtime to its components. The caller owns the store and the query manager. */
export function RuntimeProvider(props: RuntimeProviderProps): ReactNode {
  const { store, queryManager, children, collectionNames: names, ...inputs } = props;
  const { querySpecs = NO_QUERIES, readOnly = false, pages = NO_PAGES, transport = browserRuntimeTransport } = inputs;
  const { mode, usesNow, viewer = null } = inputs;
  const locale = useUiLocale();
  const collectionNames = useMemo(() => new Set(names), [names]);
  const renderContext = useMemo(
    () => createRenderContext({ store, queryManager, collectionNames, usesNow, locale, viewer }),
    [store, queryManager, collectionNames, usesNow, locale, viewer],
  );
  const signal = usePageSignal(store);
  const given = { ...inputs, querySpecs, readOnly, pages, transport, viewer };
  const runtime = useShallowStable<RuntimeInfo>({ ...given, collectionNames, signal, renderContext });

  const scheduler = useMemo(() => createScheduler(mode), [mode]);
  useEffect(() => () => scheduler.dispose(), [scheduler]);

  useEffect(() => {
    if (!usesNow) return;
    const { tickHeartbeat } = store.getState();
    tickHeartbeat();
    const timer = setInterval(tickHeartbeat, HEARTBEAT_MS);
    return () => clearInterval(timer);
  }, [store, usesNow]);

  useEffect(() => {
    captureTimeZone(store, mode);
    const timer = setInterval(captureTimeZone, TIME_ZONE_CHECK_MS, store, mode);
    return () => clearInterval(timer);
  }, [store, mode]);

  return (
    <RuntimeStoreContext value={store}>
      <QueryManagerContext value={queryManager}>
        <SchedulerContext value={scheduler}>
          <RuntimeContext value={runtime}>{children}</RuntimeContext>
        </SchedulerContext>
      </QueryManagerContext>
    </RuntimeStoreContext>
  );
}

/** Also call this when creating a store: an app's mount actions run before the provider's effect. */
export function captureTimeZone(store: RuntimeStore, mode: RuntimeMode): void {
  if (mode === 'static-preview') return;
  try {
    const timeZone = systemTimeZone();
    if (timeZone) store.getState().setTimezone(timeZone);
  } catch {
    // Browsers throw on an unknown system time zone. Apps run without one.
  }
}

/** A signal that aborts when the page unmounts or switches to another session. */
function usePageSignal(store: RuntimeStore): AbortSignal {
  const [lifetime, setLifetime] = useState(() => ({ store, controller: new AbortController() }));
  if (lifetime.store !== store) setLifetime({ store, controller: new AbortController() });
  // A layout effect, to abort in the same commit as the final state save. Otherwise a chain could write results that
  // are never saved.
  useLayoutEffect(() => {
    // React may re-run effects without remounting, as in StrictMode.
    if (lifetime.controller.signal.aborted) setLifetime({ ...lifetime, controller: new AbortController() });
    return () => lifetime.controller.abort();
  }, [lifetime]);
  return lifetime.controller.signal;
}

/** Returns the previous object while it is shallowly equal to the new one. */
function useShallowStable<T extends object>(record: T): T {
  const [stable, setStable] = useState(record);
  const keys = Object.keys(record) as (keyof T)[];
  if (keys.length === Object.keys(stable).length && keys.every(key => Object.is(record[key], stable[key])))
    return stable;
  setStable(record);
  return record;
}
