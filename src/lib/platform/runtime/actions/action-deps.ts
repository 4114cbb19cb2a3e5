import type { Translator } from '#i18n/translator.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import type { QueryManager } from '../queries/query-manager.ts';
import type { RuntimeStore } from '../state/store.ts';
import type { ChainScope } from '../state/write-target.ts';
import type {
  AgentInvokeRequest,
  RunOperationReply,
  RunOperationRequest,
  RuntimeTransport,
} from '../transport/transport.ts';
import type { AgentInvocationResult } from '../turns/agent-turn.ts';
import type { Navigate } from './navigator.ts';

/** What an action chain runs with. */
export interface ActionDeps {
  store: RuntimeStore;
  qm: QueryManager;
  /** The context of whatever started the chain. Steps see it with the current session state. */
  evalCtx: EvalContext;
  appId: string;
  sessionId?: string | undefined;
  /** Absent means "user". */
  origin?: 'user' | 'mount' | undefined;
  navigate?: Navigate | undefined;
  /** Of the namespace "runtime". Without one, built-in English texts are shown. */
  t?: Translator | undefined;
  /** Absent means the browser's. */
  transport?: RuntimeTransport | undefined;
  /** Takes the transport's place in runs without a window. */
  backend?: HeadlessBackend | undefined;
  /**
   * Aborted when the page that runs the chain is taken down. From then on the saved rest of a chain that waits on an
   * agent belongs to the page that opens the session next. The turn itself goes on: the signal never reaches the
   * transport, whose stream also carries the agent's calls to this device.
   */
  signal?: AbortSignal | undefined;
}

/** What every chain of a page runs with, but for the context and the origin of each. */
export interface PageActionDeps extends Omit<ActionDeps, 'evalCtx' | 'origin' | 'backend'> {
  t: Translator;
  transport: RuntimeTransport;
  signal: AbortSignal;
}

/** What one step of a chain runs with. */
export interface StepDeps extends ActionDeps {
  local: ChainScope;
  /** The steps after this one. */
  chainTail: ActionList;
}

export interface HeadlessBackend {
  runOperation(request: RunOperationRequest): Promise<RunOperationReply>;
  invokeAgent?: ((request: AgentInvokeRequest) => Promise<AgentInvocationResult>) | undefined;
}
