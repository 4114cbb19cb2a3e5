import type { AppSpec } from '../dsl/document/app-spec.ts';
import { AccessorRecord, type EvalContext } from '../dsl/expression/context.ts';
import type { ActionList } from '../dsl/primitives/actions.ts';
import type { HeadlessBackend } from '../runtime/actions/action-deps.ts';
import { dispatch } from '../runtime/actions/dispatcher.ts';
import { assertFilterKept } from '../runtime/actions/operation-call.ts';
import { createQueryManager } from '../runtime/queries/query-manager.ts';
import { paramsResolver } from '../runtime/queries/render-context.ts';
import { createRuntimeStore, type Toast } from '../runtime/state/store.ts';
import { failureOf } from '../runtime/transport/failure.ts';
import type { SessionState } from '../runtime/transport/transport.ts';

type Params = Record<string, unknown>;

export interface AppBehaviorOptions<Context extends BehaviorContext> {
  /** May differ from the stored document. The app's own operations are read from this one. */
  spec: AppSpec;
  /** Passed to every operation, with `spec` added as `specOverride`. */
  ctx: Context;
  invokeOperation: (
    operation: string,
    params: Params,
    context: Context & { specOverride: AppSpec },
  ) => Promise<unknown>;
  /** Without it every "agent.invoke" fails. */
  invokeAgent?: HeadlessBackend['invokeAgent'];
  /** Defaults to the actions that run when the app is first opened. */
  actions?: ActionList | undefined;
  initialState?: SessionState | undefined;
  /** The `this` of the chain's expressions, or a function that computes it from their context. */
  thisValue?: unknown;
}

export interface BehaviorContext {
  readonly appId: string;
  readonly sessionId?: string | undefined;
}

/** Everything that happened in a run. */
export interface AppBehaviorResult {
  finalState: SessionState;
  /** Rows after the chain. A collection that could not be read is missing. */
  finalCollections: Record<string, readonly unknown[]>;
  errors: BehaviorError[];
  opTrace: OperationTrace[];
  toasts: Pick<Toast, 'message' | 'variant'>[];
  /** The targets of "navigate" actions. */
  navIntents: string[];
}

export interface BehaviorError {
  phase: 'prewarm' | 'operation' | 'dispatch' | 'finalize';
  opName?: string;
  message: string;
}

export type OperationTrace = { operation: string; params: Params; ms: number } & (
  | { ok: true; result: unknown }
  | { ok: false; error: string }
);

/** Runs one action chain of an app without a window. Failures are returned in `errors`, not thrown. */
export async function executeAppBehavior<Context extends BehaviorContext>(
  options: AppBehaviorOptions<Context>,
): Promise<AppBehaviorResult> {
  const { spec, ctx, initialState, thisValue, invokeAgent, actions = entryOnMount(spec) } = options;
  const { appId, sessionId } = ctx;
  const errors: BehaviorError[] = [];
  const { opTrace, traced } = createTrace();
  const navIntents: string[] = [];

  const context = { ...ctx, specOverride: spec };
  const invoke = (operation: string, params: Params) => options.invokeOperation(operation, params, context);

  const readRows = (collection: string) => invoke('platform.db.query', { collection });
  const fetcher = async (collection: string) => rowsOf(await readRows(collection));

  const store = createRuntimeStore({ state: initialState });
  const collectionNames = new Set(Object.keys(spec.data?.collections ?? {}));
  const querySpecs = spec.data?.queries ?? {};
  const qm = createQueryManager(store, { appId, sessionId, querySpecs, fetcher, opFetcher: invoke });

  /** Loads every collection into the store. Returns those that loaded. */
  async function readCollections(phase: BehaviorError['phase'], what: string, mark: Params) {
    const read: AppBehaviorResult['finalCollections'] = {};
    const readOne = async (collection: string) => {
      try {
        const params = { collection, ...mark };
        const rows = rowsOf(await traced('platform.db.query', params, () => readRows(collection), countRows));
        store.getState().setQueryData(collection, rows);
        read[collection] = rows;
      } catch (error) {
        const message = `${what} '${collection}': ${failureOf(error).message}`;
        errors.push({ phase, opName: 'platform.db.query', message });
      }
    };
    await Promise.all(Array.from(collectionNames, readOne));
    return read;
  }

  const queryData = await readCollections('prewarm', 'collection', {});
  const runtime = { locale: null, timezone: null, viewer: null };
  const facts = () => ({ state: store.getState().state, runtime, __phase: 'dispatch' as const });
  const resolveParams = paramsResolver(facts);
  await qm.prewarmQueries(resolveParams);
  for (const [name, { error }] of Object.entries(store.getState().opQueries)) {
    const opName = querySpecs[name]?.operation ?? name;
    if (error !== null) errors.push({ phase: 'prewarm', opName, message: `query '${name}': ${error}` });
  }

  // Collections are a snapshot from before the chain; queries are read live.
  const liveQueries = (view: 'query' | 'queryState') =>
    new AccessorRecord(Object.keys(querySpecs), name => {
      const { opQueries } = store.getState();
      return qm.buildQueryAccessors({ opQueries, resolveParams })[view].read(name);
    });
  const base: EvalContext = {
    ...facts(),
    collection: qm.buildCollectionAccessor({ collectionNames, queryData }),
    query: liveQueries('query'),
    queryState: liveQueries('queryState'),
  };
  const self = typeof thisValue === 'function' ? thisValue(base) : thisValue;

  const backend: HeadlessBackend = {
    invokeAgent,
    async runOperation({ operation, params }) {
      try {
        const run = async () => {
          assertFilterKept(operation, params);
          return invoke(operation, params);
        };
        return { result: await traced(operation, params, run) };
      } catch (error) {
        errors.push({ phase: 'operation', opName: operation, message: failureOf(error).message });
        throw error;
      }
    },
  };
  try {
    await dispatch(actions, {
      store,
      qm,
      evalCtx: self ? { ...base, this: self } : base,
      appId,
      sessionId,
      origin: 'mount',
      navigate: to => void navIntents.push(to),
      backend,
    });
  } catch (error) {
    errors.push({ phase: 'dispatch', message: failureOf(error).message });
  }
  const toasts = store.getState().toasts.map(({ message, variant }) => ({ message, variant }));
  const finalCollections = await readCollections('finalize', 'final collection', { phase: 'final' });
  return { finalState: store.getState().state, finalCollections, errors, opTrace, toasts, navIntents };
}

const rowsOf = (result: unknown): readonly unknown[] => (Array.isArray(result) ? result : []);
const countRows = (result: unknown): unknown => (Array.isArray(result) ? `${result.length} rows` : result);

/** Records each call with its outcome and duration. `shown` maps a result to what the trace stores. */
function createTrace() {
  const opTrace: OperationTrace[] = [];
  async function traced<T>(
    operation: string,
    params: Params,
    run: () => Promise<T>,
    shown: (result: T) => unknown = result => result,
  ): Promise<T> {
    const start = performance.now();
    const call = () => ({ operation, params, ms: Math.round(performance.now() - start) });
    try {
      const result = await run();
      opTrace.push({ ...call(), ok: true, result: shown(result) });
      return result;
    } catch (error) {
      opTrace.push({ ...call(), ok: false, error: failureOf(error).message });
      throw error;
    }
  }
  return { opTrace, traced };
}

/** The actions that run when an app is first opened: `session.onCreate`, then the first page's `onMount`. */
export function entryOnMount(spec: AppSpec): ActionList {
  const [firstPage] = Object.values(spec.pages);
  return [...(spec.session?.onCreate ?? []), ...((firstPage?.onMount as ActionList | undefined) ?? [])];
}
