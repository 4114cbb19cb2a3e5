import type { QuerySpec } from '#platform/dsl/document/data.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { resolveValueDeep } from '#platform/dsl/expression/templates.ts';
import type { RuntimeRecord, RuntimeStore } from '../state/store.ts';
import type { QueryManager, ResolveParams } from './query-manager.ts';

export interface RenderContextOptions {
  store: RuntimeStore;
  queryManager: QueryManager;
  collectionNames: ReadonlySet<string>;
  /** Whether some template of the app reads `now`. The others needn't draw again at every heartbeat. */
  usesNow: boolean;
  locale: string;
  viewer: object | null;
}

/**
 * Gives the context against which a page is drawn: the very same one until the store holds something new for it, so that
 * all components see one moment and compare contexts by identity.
 */
export function createRenderContext(options: RenderContextOptions): () => EvalContext {
  const { store, queryManager, collectionNames, usesNow, locale, viewer } = options;
  const facts = () => {
    const { state, timezone, now } = store.getState();
    return { state, now: usesNow ? now : 0, runtime: { locale, timezone, viewer }, __phase: 'render' as const };
  };
  // Of the moment of the read: a chain that reads a query long after it was started must not fetch it for the state of
  // that time, which the page would then show.
  const resolveParams = paramsResolver(facts);

  let seen: RuntimeRecord | undefined;
  let drawn: readonly unknown[] = [];
  let context: EvalContext;
  return () => {
    // Every component asks after every change of the store: only the first one looks closer.
    const record = store.getState();
    if (record === seen) return context;
    seen = record;
    const { state, queryData, opQueries, timezone, now } = record;
    const current = [state, queryData, opQueries, timezone, usesNow && now];
    if (current.some((value, index) => value !== drawn[index])) {
      drawn = current;
      context = {
        ...facts(),
        collection: queryManager.buildCollectionAccessor({ collectionNames, queryData }),
        ...queryManager.buildQueryAccessors({ opQueries, resolveParams }),
      };
    }
    return context;
  };
}

/** Params may read the state and the runtime's facts, but no collections, other queries or chain values. */
export function paramsResolver(facts: () => Omit<EvalContext, 'collection'>): ResolveParams {
  return ({ params = {} }: QuerySpec) =>
    resolveValueDeep(params, { ...facts(), collection: {} }) as Record<string, unknown>;
}
