// Follows an agent's turn in a window: updates its messages and activity in the store, and reconnects as needed.

import { cryptoRandomId } from '#base/ids.ts';
import type { AgentActivity, AgentMessage, RuntimeStore } from '../state/store.ts';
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
import { type AgentReply, continuesAfter, finishedMessage, foldAgentEvent, NO_REPLY } from './agent-reply.ts';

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
  const message = newReplyMessage(agentName);
  appendMessage(message);
  const turn = await followTurn({
    ...request,
    store,
    transport,
    signal,
    startedAt: Date.now(),
    open: () => transport.invokeAgent(request, { signal }),
    addMessage: () => message.id,
  });
  let { reply } = turn;
  if (!turn.sawTerminal && !turn.aborted && reply.error === undefined) {
    reply = { ...reply, ...STREAM_LOST };
  }
  updateMessage(message.id, finishedMessage(reply));
  const { finalText, bindingUpdates, error, errorCode } = reply;
  return { ok: error === undefined, finalText, bindingUpdates, error, errorCode };
}

/**
 * Follows a turn that may have been running before the page was loaded, from its first event on. The stored reply stays
 * until the turn has more than that, and what the turn binds is left to the saved continuation of its chain.
 */
export async function reattachAgentTurn(
  options: Omit<AgentActivity, 'id' | 'kind'> & Omit<TurnDeps, 'signal'> & { appId: string; sessionId: string },
): Promise<{ sawTerminal: boolean; error?: string | undefined; errorCode?: string | undefined }> {
  const { store, transport = browserRuntimeTransport, appId, sessionId, agentName, allowedOperations } = options;
  const stored = storedReply(store, agentName);
  const turn = await followTurn({
    ...options,
    transport,
    // Never cancelled: the stream also carries the agent's calls to this device.
    open: () => transport.reattachAgent({ appId, sessionId, agentName, allowedOperations, fromSeq: -1 }),
    hasNews: reply => continuesAfter(reply, stored.text),
    addMessage: stored.replace,
  });
  const { reply, sawTerminal, lastSeq } = turn;
  const finished = finishedMessage(reply);
  const isNews = sawTerminal && finished.text !== '' && finished.text !== stored.text;
  const messageId = turn.messageId ?? (isNews ? stored.replace() : undefined);
  if (messageId !== undefined) store.getState().updateMessage(messageId, finished);
  if (!sawTerminal && lastSeq >= 0) return { sawTerminal, ...STREAM_LOST };
  return { sawTerminal, error: reply.error, errorCode: reply.errorCode };
}

/** The agent's reply to its last prompt, as far as it is known now. */
function storedReply(store: RuntimeStore, agentName: string) {
  const own = store.getState().messages.filter(message => message.agentName === agentName);
  const replies = own.slice(own.findLastIndex(({ role }) => role === 'user') + 1);
  return {
    text: replies.at(-1)?.text ?? '',
    /** Puts a new message in its place, and returns that message's id. */
    replace(): string {
      const { messages, setMessages } = store.getState();
      const message = newReplyMessage(agentName);
      // Not at the end: the user may have written to the agent again.
      const index = messages.lastIndexOf(own.at(-1) as AgentMessage);
      const added = messages.toSpliced(index < 0 ? messages.length : index + 1, 0, message);
      setMessages(added.filter(each => !replies.includes(each)));
      return message.id;
    },
  };
}

interface FollowedTurn extends TurnDeps {
  transport: RuntimeTransport;
  appId: string;
  sessionId: string;
  agentName: string;
  allowedOperations?: string[] | undefined;
  startedAt: number;
  currentTool?: AgentActivity['currentTool'];
  open: () => AsyncIterable<AgentStreamItem>;
  /** For a replayed turn: nothing is shown of it before this returns true. */
  hasNews?: (reply: AgentReply) => boolean;
  /** Returns the id of the message that shows the reply. Called before the first content. */
  addMessage: () => string;
}

interface FollowedTurnEnd {
  reply: AgentReply;
  sawTerminal: boolean;
  aborted: boolean;
  /** -1 if no event had a sequence number. */
  lastSeq: number;
  /** Undefined if no content was shown. */
  messageId: string | undefined;
}

async function followTurn(turn: FollowedTurn): Promise<FollowedTurnEnd> {
  const { store, transport, appId, sessionId, agentName, allowedOperations, signal, startedAt, currentTool } = turn;
  const { hasNews = () => true } = turn;
  const session = store.getState();
  const activityId = cryptoRandomId();
  let messageId: string | undefined;
  let reply = NO_REPLY;
  let shown: AgentReply | undefined;

  function begin(): void {
    shown = NO_REPLY;
    session.startActivity({ id: activityId, kind: 'agent', agentName, startedAt, currentTool });
  }

  function onEvent(event: AgentStreamEvent): void {
    reply = foldAgentEvent(reply, event);
    if (event.type === 'session-renamed') notifySessionRenamed(sessionId, event.name, true);
    if (!shown && hasNews(reply)) begin();
    if (!shown) return;
    const { finalText: text, blocks, tools } = reply;
    if (blocks !== shown.blocks || tools !== shown.tools) {
      messageId ??= turn.addMessage();
      session.updateMessage(messageId, { text, blocks, tools });
      shown = reply;
    }
    if (event.type === 'tool-use') {
      session.updateActivity(activityId, { currentTool: { name: event.name, input: event.input } });
    } else if (event.type === 'progress') {
      session.pushAgentProgress({ agentName, status: event.status });
    }
  }

  if (!turn.hasNews) begin();
  let sawTerminal = false;
  let lastSeq = -1;
  let aborted = false;
  try {
    const reattach = (fromSeq: number) =>
      transport.reattachAgent({ appId, sessionId, agentName, allowedOperations, fromSeq }, { signal });
    ({ sawTerminal, lastSeq } = await streamWithReconnect({ initial: turn.open, reattach, onEvent, signal }));
  } catch (error) {
    aborted = isAbort(error);
    if (!aborted) reply = { ...reply, error: failureOf(error).message };
  }
  session.endActivity(activityId);
  return { reply, sawTerminal, aborted: aborted || signal?.aborted === true, lastSeq, messageId };
}

const newReplyMessage = (agentName: string): AgentMessage => ({
  id: cryptoRandomId(),
  agentName,
  role: 'assistant',
  kind: 'assistant-text',
  text: '',
  blocks: [],
  tools: [],
  status: 'streaming',
});
