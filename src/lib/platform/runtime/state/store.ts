import { cryptoRandomId } from '#base/ids.ts';
import { createObservable, type Observable } from '#base/observable.ts';
import type { TranscriptBlock } from '#platform/agent/transcript-blocks.ts';
import type { Action } from '#platform/dsl/primitives/actions.ts';
import type { SessionState } from '../transport/transport.ts';
import { setPathImmutable } from './paths.ts';

/**
 * The mutable data of one running app session. Every change goes through one of the record's operations, and unchanged
 * fields keep their identity.
 */
export type RuntimeStore = Omit<Observable<RuntimeRecord>, 'set'>;

/** Operations are stable: one taken from an old snapshot acts on the current record. */
export type RuntimeRecord = RuntimeFields & RuntimeOperations;

export interface RuntimeFields {
  /** The session state: what expressions read as `state`, and what is saved. */
  readonly state: SessionState;
  /** Where `state` was last written to. A new object for each write. */
  readonly lastWrite: { readonly path: string };
  /** The session state when the page opened. */
  readonly initialState: SessionState;
  /** Each collection's rows as last fetched. */
  readonly queryData: Readonly<Record<string, readonly unknown[]>>;
  /** Why collections that have no rows here could not be loaded. */
  readonly collectionErrors: Readonly<Record<string, string>>;
  /** Results of the declared queries. */
  readonly opQueries: Readonly<Record<string, OpQueryEntry>>;
  readonly toasts: readonly Toast[];
  readonly messages: readonly AgentMessage[];
  readonly activities: readonly Activity[];
  /** The latest progress notes of agents, oldest first. */
  readonly agentProgress: readonly AgentProgressEntry[];
  readonly analyticsFired: boolean;
  /** Pages whose mount actions have run. */
  readonly mountFiredPages: Readonly<Record<string, true>>;
  /** No page may run mount actions. */
  readonly mountSuppressed: boolean;
  readonly heartbeat: number;
  /** What expressions read as `now`. Advanced by each heartbeat, and by actions that read it. */
  readonly now: number;
  /** What query params read as `now`, so that actions don't fetch queries again. Advanced by heartbeats only. */
  readonly heartbeatAt: number;
  /** The viewer's IANA time-zone name. */
  readonly timezone: string | null;
  /** When the last operation call ended. */
  readonly sandboxWarmedAt: number | null;
}

export interface RuntimeOperations {
  /** Sets the value at a dotted path of the session state. */
  setState(path: string, value: unknown): void;
  /** Replaces whole top-level keys of the session state. */
  setStateBulk(patch: SessionState): void;
  setQueryData(collection: string, rows: readonly unknown[]): void;
  setCollectionError(collection: string, message: string): void;
  setOpQuery(query: string, entry: OpQueryEntry): void;
  /** Repeating a visible toast increments its count. */
  pushToast(message: string, variant?: ToastVariant): void;
  dismissToast(id: string): void;
  setMessages(messages: readonly AgentMessage[]): void;
  appendMessage(message: AgentMessage): void;
  updateMessage(id: string, patch: Partial<AgentMessage>): void;
  startActivity(activity: Activity): void;
  updateActivity(id: string, patch: Partial<OperationActivity> | Partial<AgentActivity>): void;
  endActivity(id: string): void;
  pushAgentProgress(note: { agentName: string; status: string }): void;
  /** Records a page whose mount actions run; without a page, suppresses those of all pages. */
  markMounted(pageId?: string): void;
  markAnalyticsFired(): void;
  markSandboxWarm(at: number): void;
  tickHeartbeat(): void;
  /** Sets `now` to the current time, and returns it. */
  readClock(): number;
  setTimezone(name: string): void;
  /** Returns false if this action object, compared by identity, is already running. */
  tryBeginAction(action: Action): boolean;
  endAction(action: Action): void;
}

export type ToastVariant = 'info' | 'success' | 'error';

export interface Toast {
  readonly id: string;
  readonly message: string;
  readonly variant: ToastVariant;
  /** How often it was pushed while visible. */
  readonly count: number;
}

export interface OpQueryEntry {
  readonly data: unknown;
  readonly loading: boolean;
  readonly error: string | null;
  /** The key of the params that the entry belongs to. */
  readonly paramsKey: string;
}

export interface AgentMessage {
  readonly id: string;
  readonly agentName?: string;
  readonly role: 'user' | 'assistant';
  readonly kind: 'user-text' | 'assistant-text';
  readonly text: string;
  /** The reply of an assistant message. */
  readonly blocks?: readonly TranscriptBlock[] | undefined;
  readonly tools?: readonly AgentTool[] | undefined;
  readonly status: 'done' | 'streaming' | 'error';
}

export interface AgentTool {
  readonly name: string;
  readonly isError?: boolean | undefined;
}

/** Work in progress. */
export type Activity = OperationActivity | AgentActivity;

export interface OperationActivity {
  readonly id: string;
  readonly kind: 'operation';
  readonly name: string;
  readonly writeTo?: string | undefined;
  /** Paths of the state that its result or later steps of its chain will set, and that somebody waits for. */
  readonly fills?: readonly string[];
  readonly startedAt: number;
}

export interface AgentActivity {
  readonly id: string;
  readonly kind: 'agent';
  readonly agentName: string;
  readonly startedAt: number;
  /** Whatever the turn may call on this device. Without it, what its agent may call. */
  readonly allowedOperations?: string[] | undefined;
  /** The latest tool call. */
  readonly currentTool?: { readonly name: string; readonly input?: unknown } | undefined;
}

export interface AgentProgressEntry {
  readonly id: string;
  readonly agentName: string;
  readonly status: string;
}

export const AGENT_PROGRESS_MAX = 8;

export function createRuntimeStore(
  init: { state?: SessionState | undefined; messages?: readonly AgentMessage[] | undefined } = {},
): RuntimeStore {
  const running = new Set<Action>();
  const now = Date.now();
  const fields: RuntimeFields = {
    state: init.state ?? {},
    lastWrite: { path: '' },
    initialState: init.state ?? {},
    queryData: {},
    collectionErrors: {},
    opQueries: {},
    toasts: [],
    messages: init.messages ?? [],
    activities: [],
    agentProgress: [],
    analyticsFired: false,
    mountFiredPages: {},
    mountSuppressed: false,
    heartbeat: 0,
    now,
    heartbeatAt: now,
    timezone: null,
    sandboxWarmedAt: null,
  };
  const operations: RuntimeOperations = {
    setState: (path, value) => set({ state: setPathImmutable(get().state, path, value), lastWrite: { path } }),
    setStateBulk: patch => set({ state: { ...get().state, ...patch } }),
    setQueryData(collection, rows) {
      const { [collection]: _, ...collectionErrors } = get().collectionErrors;
      set({ queryData: { ...get().queryData, [collection]: rows }, collectionErrors });
    },
    setCollectionError: (collection, message) =>
      set({ collectionErrors: { ...get().collectionErrors, [collection]: message } }),
    setOpQuery: (query, entry) => set({ opQueries: { ...get().opQueries, [query]: entry } }),
    pushToast: (message, variant = 'info') => set({ toasts: withToast(get().toasts, message, variant) }),
    dismissToast: id => set({ toasts: without(get().toasts, id) }),
    setMessages: messages => set({ messages }),
    appendMessage: message => set({ messages: [...get().messages, message] }),
    updateMessage: (id, patch) => set({ messages: patched(get().messages, id, patch) }),
    startActivity: activity => set({ activities: [...get().activities, activity] }),
    updateActivity: (id, patch) => set({ activities: patched(get().activities, id, patch as Partial<Activity>) }),
    endActivity: id => set({ activities: without(get().activities, id) }),
    pushAgentProgress({ agentName, status }) {
      const newest = get().agentProgress.slice(1 - AGENT_PROGRESS_MAX);
      set({ agentProgress: [...newest, { id: cryptoRandomId(), agentName, status }] });
    },
    markMounted: pageId =>
      set(
        pageId === undefined
          ? { mountSuppressed: true }
          : { mountFiredPages: { ...get().mountFiredPages, [pageId]: true } },
      ),
    markAnalyticsFired: () => set({ analyticsFired: true }),
    markSandboxWarm: at => set({ sandboxWarmedAt: at }),
    tickHeartbeat() {
      const now = Date.now();
      set({ heartbeat: get().heartbeat + 1, heartbeatAt: now, now });
    },
    readClock() {
      set({ now: Date.now() });
      return get().now;
    },
    setTimezone(name) {
      if (name !== get().timezone) set({ timezone: name });
    },
    tryBeginAction: action => !running.has(action) && Boolean(running.add(action)),
    endAction: action => void running.delete(action),
  };
  const { getState: get, subscribe, set } = createObservable<RuntimeRecord>({ ...fields, ...operations });
  return { getState: get, subscribe };
}

function withToast(toasts: readonly Toast[], message: string, variant: ToastVariant): readonly Toast[] {
  const index = toasts.findIndex(toast => toast.message === message && toast.variant === variant);
  const shown = toasts[index];
  if (shown) return toasts.with(index, { ...shown, count: shown.count + 1 });
  return [...toasts, { id: cryptoRandomId(), message, variant, count: 1 }];
}

interface Identified {
  readonly id: string;
}

const without = <T extends Identified>(list: readonly T[], id: string): readonly T[] =>
  list.filter(item => item.id !== id);

const patched = <T extends Identified>(list: readonly T[], id: string, patch: Partial<T>): readonly T[] =>
  list.map(item => (item.id === id ? { ...item, ...patch } : item));
