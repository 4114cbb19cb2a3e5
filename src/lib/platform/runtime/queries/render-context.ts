import type { QuerySpec } from '#platform/dsl/document/data.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { resolveValueDeep } from '#platform/dsl/expression/templates.ts';
import type { RuntimeRecord, RuntimeStore } from '../state/store.ts';
import type { QueryManager, ResolveParams } from './query-manager.ts';

export interface RenderContextOptions {
  store: RuntimeStore;
  queryManager: QueryManager;
  collectionNames: ReadonlySet<string>;
  /** Whether any template of the app reads `now`. Other apps don't re-render on the heartbeat. */
  usesNow: boolean;
  locale: string;
  viewer: object | null;
}

/**
 * Returns a getter for a page's render context. It returns the same object until relevant store data changes, so that
 * all components see one snapshot and can compare contexts by identity.
 */
export function createRenderContext(options: RenderContextOptions): () => EvalContext {
  const { store, queryManager, collectionNames, usesNow, locale, viewer } = options;
  let runtime: NonNullable<EvalContext['runtime']> = { locale, timezone: null, viewer };
  const facts = () => {
    const { state, timezone, now } = store.getState();
    // Keeps its identity, so that nodes that read it can be skipped.
    if (timezone !== runtime.timezone) runtime = { locale, timezone, viewer };
    return { state, now: usesNow ? now : 0, runtime, __phase: 'render' as const };
  };
  // Resolve params from the current state. Otherwise a long-running chain would fetch a query with stale params, and
  // the page would show that result.
  const resolveParams = paramsResolver(() => ({ ...facts(), now: usesNow ? store.getState().heartbeatAt : 0 }));

  let seen: RuntimeRecord | undefined;
  let inputs: readonly unknown[] = [];
  let context: EvalContext;
  return () => {
    // Called by every subscriber on every store change, so return early after the first.
    const record = store.getState();
    if (record === seen) return context;
    seen = record;
    const { state, queryData, collectionErrors, opQueries, timezone, now } = record;
    const current = [state, queryData, collectionErrors, opQueries, timezone, usesNow && now];
    if (current.some((value, index) => value !== inputs[index])) {
      inputs = current;
      context = {
        ...facts(),
        collection: queryManager.buildCollectionAccessor({ collectionNames, queryData, collectionErrors }),
        ...queryManager.buildQueryAccessors({ opQueries, resolveParams }),
      };
    }
    return context;
  };
}

/** Params may read `state`, `now` and `runtime`, but not collections, other queries or chain values. */
export function paramsResolver(facts: () => Omit<EvalContext, 'collection'>): ResolveParams {
  return ({ params = {} }: QuerySpec, at) =>
    resolveValueDeep(params, { ...facts(), ...at, collection: {} }) as Record<string, unknown>;
}
