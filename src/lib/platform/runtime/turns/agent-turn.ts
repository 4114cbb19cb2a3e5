// Follows an agent's turn in a window: updates its messages and activity in the store, and reconnects as needed.

import { cryptoRandomId } from '#base/ids.ts';
import type { AgentActivity, AgentMessage, RuntimeStore } from '../state/store.ts';
import { applyWriteTarget } from '../state/write-target.ts';
import { browserRuntimeTransport } from '../transport/browser-transport.ts';
import { failureOf, isAbort } from '../transport/failure.ts';
import { streamWithReconnect } from '../transport/reconnect.ts';
import { notifySessionRenamed } from '../transport/session-renamed.ts';
import type {
  AgentInvokeRequest,
  AgentStreamEvent,
  AgentStreamItem,
  RuntimeTransport,
} from '../transport/transport.ts';
import { type AgentReply, finishedMessage, foldAgentEvent, NO_REPLY } from './agent-reply.ts';

export interface AgentInvocationResult {
  ok: boolean;
  finalText: string;
  /** Write target to value. */
  bindingUpdates?: Readonly<Record<string, unknown>> | undefined;
  /** "agent_busy" if the agent is already running in this session. */
  error?: string | undefined;
  errorCode?: string | undefined;
}

/** The failure of a turn whose events stopped before "done" or "error". */
const STREAM_LOST = { error: 'agent event stream lost before the turn ended', errorCode: 'agent_stream_lost' };

interface TurnDeps {
  store: RuntimeStore;
  transport?: RuntimeTransport | undefined;
  signal?: AbortSignal | undefined;
}

/** Starts a turn and follows it to its end. Failures are returned, not thrown; an abort is not a failure. */
export async function runAgentInvocation(options: AgentInvokeRequest & TurnDeps): Promise<AgentInvocationResult> {
  const { store, transport = browserRuntimeTransport, signal, ...request } = options;
  const { agentName, prompt } = request;
  const { appendMessage, updateMessage } = store.getState();
  appendMessage({ id: cryptoRandomId(), agentName, role: 'user', kind: 'user-text', text: prompt, status: 'done' });
  const messageId = appendReplyMessage(store, agentName);
  const turn = await followTurn({
    ...request,
    store,
    transport,
    signal,
    messageId,
    startedAt: Date.now(),
    open: () => transport.invokeAgent(request, { signal }),
  });
  let { reply } = turn;
  if (!turn.sawTerminal && !turn.aborted && reply.error === undefined) {
    reply = { ...reply, ...STREAM_LOST };
  }
  updateMessage(messageId, finishedMessage(reply));
  const { finalText, bindingUpdates, error, errorCode } = reply;
  return { ok: error === undefined, finalText, bindingUpdates, error, errorCode };
}

/** Follows a turn that was running before the page was loaded, from its first event on. */
export async function reattachAgentTurn(
  options: Pick<AgentActivity, 'agentName' | 'startedAt' | 'currentTool'> &
    TurnDeps & { appId: string; sessionId: string },
): Promise<{ sawTerminal: boolean; error?: string | undefined; errorCode?: string | undefined }> {
  const { store, transport = browserRuntimeTransport, signal, appId, sessionId, agentName } = options;
  dropTrailingAssistantMessages(store, agentName);
  const { reply, sawTerminal, messageId } = await followTurn({
    ...options,
    transport,
    open: () => transport.reattachAgent({ appId, sessionId, agentName, fromSeq: -1 }, { signal }),
    onBinding(updates) {
      // The original chain is gone, so writes to its `$` scope are discarded.
      const scope = {};
      for (const [target, value] of Object.entries(updates)) applyWriteTarget(store, scope, target, value);
    },
  });
  if (messageId !== undefined) store.getState().updateMessage(messageId, finishedMessage(reply));
  return { sawTerminal, error: reply.error, errorCode: reply.errorCode };
}

/** Removes the agent's replies since the last user message to it. */
export function dropTrailingAssistantMessages(store: RuntimeStore, agentName: string): void {
  const { messages, setMessages } = store.getState();
  const isReply = (message: AgentMessage) => message.agentName === agentName && message.role === 'assistant';
  const promptIndex = messages.findLastIndex(
    message => message.agentName === agentName && message.role !== 'assistant',
  );
  setMessages(messages.filter((message, index) => index < promptIndex || !isReply(message)));
}

interface FollowedTurn extends TurnDeps {
  transport: RuntimeTransport;
  appId: string;
  sessionId: string;
  agentName: string;
  allowedOperations?: string[] | undefined;
  startedAt: number;
  currentTool?: AgentActivity['currentTool'];
  /** The id of the reply's message. If absent, the first event with content creates it. */
  messageId?: string;
  open: () => AsyncIterable<AgentStreamItem>;
  onBinding?: (updates: Readonly<Record<string, unknown>>) => void;
}

async function followTurn(
  turn: FollowedTurn,
): Promise<{ reply: AgentReply; sawTerminal: boolean; aborted: boolean; messageId: string | undefined }> {
  const { store, transport, appId, sessionId, agentName, allowedOperations, signal, startedAt, currentTool } = turn;
  const session = store.getState();
  const activityId = cryptoRandomId();
  let { messageId } = turn;
  let reply = NO_REPLY;

  function onEvent(event: AgentStreamEvent): void {
    const previous = reply;
    reply = foldAgentEvent(previous, event);
    const { finalText: text, blocks, tools } = reply;
    if (blocks !== previous.blocks || tools !== previous.tools) {
      messageId ??= appendReplyMessage(store, agentName);
      session.updateMessage(messageId, { text, blocks, tools });
    }
    if (event.type === 'tool-use') {
      session.updateActivity(activityId, { currentTool: { name: event.name, input: event.input } });
    } else if (event.type === 'binding') {
      turn.onBinding?.(event.updates);
    } else if (event.type === 'progress') {
      session.pushAgentProgress({ agentName, status: event.status });
    } else if (event.type === 'session-renamed') {
      notifySessionRenamed(sessionId, event.name, true);
    }
  }

  session.startActivity({ id: activityId, kind: 'agent', agentName, startedAt, currentTool });
  let sawTerminal = false;
  let aborted = false;
  try {
    const reattach = (fromSeq: number) =>
      transport.reattachAgent({ appId, sessionId, agentName, allowedOperations, fromSeq }, { signal });
    ({ sawTerminal } = await streamWithReconnect({ initial: turn.open, reattach, onEvent, signal }));
  } catch (error) {
    aborted = isAbort(error);
    if (!aborted) reply = { ...reply, error: failureOf(error).message };
  }
  session.endActivity(activityId);
  return { reply, sawTerminal, aborted: aborted || signal?.aborted === true, messageId };
}

function appendReplyMessage(store: RuntimeStore, agentName: string): string {
  const id = cryptoRandomId();
  store.getState().appendMessage({
    id,
    agentName,
    role: 'assistant',
    kind: 'assistant-text',
    text: '',
    blocks: [],
    tools: [],
    status: 'streaming',
  });
  return id;
}
