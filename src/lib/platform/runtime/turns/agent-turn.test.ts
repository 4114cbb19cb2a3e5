/*
 * Runs whole agent turns against a scripted transport and compares the returned result with what
 * the store shows. Streams are either fed step by step, to look at the store in mid-turn, or fixed
 * in advance, to play out losses, refusals and aborts. The first tests start new turns; the last
 * ones reattach to a turn whose partial reply is already in the store. Time is faked, so reconnect
 * waits pass only when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FedStream, numbered, scriptedTransport, streamOf } from '#test/fakes/scripted-transport.ts';
import { type AgentMessage, createRuntimeStore, type RuntimeStore } from '../state/store.ts';
import type { AgentStreamEvent, AgentStreamItem, RuntimeTransport } from '../transport/transport.ts';
import { reattachAgentTurn, runAgentInvocation } from './agent-turn.ts';

// The fake clock also drives Date.now(), which the reconnect test uses to measure when each
// subscription happens.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const place = { appId: 'app', sessionId: 'session', agentName: 'main' };
const invoke = (store: RuntimeStore, transport: Partial<RuntimeTransport>, signal?: AbortSignal) => {
  const request = { ...place, prompt: 'Hi', allowedOperations: ['read'] };
  return runAgentInvocation({ ...request, store, signal, transport: scriptedTransport(transport) });
};

const replies = (store: RuntimeStore) => store.getState().messages.filter(({ role }) => role === 'assistant');

test('a turn updates one message, its activity and its progress notes', async () => {
  const stream = new FedStream<AgentStreamItem>();
  const store = createRuntimeStore();
  const turn = invoke(store, { invokeAgent: () => stream });
  const feed = async (...events: AgentStreamEvent[]) => {
    stream.push(...numbered(events));
    // Advancing by 0 ms lets pending promise callbacks run, so the turn has handled the pushed
    // events before the store is read.
    await vi.advanceTimersByTimeAsync(0);
  };
  await feed({ type: 'thinking', text: 'Hm' }, { type: 'assistant-text', text: 'Hel' });
  // Each text event carries the whole segment so far, so "Hello" replaces "Hel" in the same block.
  await feed({ type: 'assistant-text', text: 'Hello' }, { type: 'tool-use', name: 'search', input: { q: 1 } });
  expect(store.getState()).toMatchObject({
    messages: [
      { role: 'user', text: 'Hi' },
      { text: 'Hello', status: 'streaming', tools: [{ name: 'search' }] },
    ],
    activities: [{ kind: 'agent', agentName: 'main', currentTool: { name: 'search', input: { q: 1 } } }],
  });
  // The tool call closed the "Hello" block, so "Done" opens another. The "result" event changes
  // only the final text; "All done" becomes a block when the turn finishes, because no text block
  // contains it yet. The unknown "newer" type leaves the reply as it was.
  await feed(
    { type: 'tool-result', is_error: true },
    { type: 'progress', status: 'Counting' },
    { type: 'binding', updates: { 'state.x': 1 } },
    { type: 'newer' } as unknown as AgentStreamEvent,
    { type: 'assistant-text', text: 'Done' },
    { type: 'result', text: 'All done' },
    { type: 'done' },
  );
  stream.end();
  // toEqual ignores undefined properties, so the result's undefined error and errorCode don't
  // matter here.
  expect(await turn).toEqual({ ok: true, finalText: 'All done', bindingUpdates: { 'state.x': 1 } });
  expect(replies(store)).toMatchObject([
    {
      text: 'All done',
      status: 'done',
      tools: [{ name: 'search', isError: true }],
      blocks: [
        { kind: 'thinking', text: 'Hm' },
        { kind: 'text', text: 'Hello' },
        { kind: 'tool', name: 'search', input: { q: 1 }, isError: true },
        { kind: 'text', text: 'Done' },
        { kind: 'text', text: 'All done' },
      ],
    },
  ]);
  // The activity goes away with the turn, but its progress notes stay in the store.
  expect(store.getState().activities).toEqual([]);
  expect(store.getState().agentProgress).toMatchObject([{ agentName: 'main', status: 'Counting' }]);
});

test('a turn that fails after a tool call shows why, below the call', async () => {
  const store = createRuntimeStore();
  const events: AgentStreamEvent[] = [
    { type: 'assistant-text', text: 'I look.' },
    { type: 'tool-use', name: 'search' },
    { type: 'error', message: 'No credits left' },
  ];
  // The connection stays open.
  await invoke(store, { invokeAgent: () => new FedStream<AgentStreamItem>().push(...numbered(events)) });
  expect(replies(store)).toMatchObject([
    { status: 'error', blocks: [{ text: 'I look.' }, { name: 'search' }, { text: 'Error: No credits left' }] },
  ]);
});

/** Fails after yielding the items. */
async function* broken(...items: AgentStreamItem[]): AsyncGenerator<AgentStreamItem> {
  yield* items;
  throw new Error('connection reset');
}
const text: AgentStreamEvent = { type: 'assistant-text', text: 'Hi' };
const LOST = { ok: false, error: 'agent event stream lost before the turn ended', errorCode: 'agent_stream_lost' };

test('a lost stream resumes from the last sequence number, at most six times', async () => {
  const subscriptions: [at: number, fromSeq: number | undefined][] = [];
  const start = Date.now();
  // A resumed subscription has to name the same allowed operations as the request that started the
  // turn.
  const reattachAgent: RuntimeTransport['reattachAgent'] = ({ fromSeq, allowedOperations }) => {
    expect(allowedOperations).toEqual(['read']);
    subscriptions.push([Date.now() - start, fromSeq]);
    // Receiving an event doesn't reset the attempt count.
    return subscriptions.length === 2 ? broken(...numbered([{ type: 'progress', status: '' }], 6)) : broken();
  };
  const store = createRuntimeStore();
  const turn = invoke(store, { invokeAgent: () => broken(...numbered([text], 5)), reattachAgent });
  await vi.runAllTimersAsync();
  expect(await turn).toMatchObject(LOST);
  // The waits are 500, 1000 and 1500 ms, then 2000 ms each. The second subscription delivers
  // number 6, so the third asks from 6, yet its wait still grows to 1500 ms instead of starting
  // over at 500.
  expect(subscriptions).toEqual([
    [500, 5],
    [1500, 5],
    [3000, 6],
    [5000, 6],
    [7000, 6],
    [9000, 6],
  ]);
  // The text received before the loss is kept; only the status tells that the turn failed.
  expect(replies(store)).toMatchObject([{ text: 'Hi', status: 'error' }]);
});

// Columns: the stream, how many reattachments it causes, and the result. Content without sequence
// numbers gives no position to resume from, so the turn counts as lost at once. A failure before
// any event keeps its own message instead of the "stream lost" one.
test.each([
  ['content without numbers', broken({ ev: text, seq: null }), 0, LOST],
  ['only bookkeeping', broken({ ev: { type: 'system' }, seq: null }), 1, { ok: true }],
  ['nothing, then the end', streamOf<AgentStreamItem>(), 0, LOST],
  ['nothing, then a failure', broken(), 0, { ok: false, error: 'connection reset' }],
  [
    'a refusal',
    streamOf({ ev: { type: 'error', message: 'agent_busy' } as const, seq: null }),
    0,
    { error: 'agent_busy' },
  ],
])('a stream with %s', async (_, stream, reattached, result) => {
  // The replacement stream holds only "done", which is why the bookkeeping row ends with ok after
  // one reattachment.
  const reattachAgent = vi.fn(() => streamOf(...numbered([{ type: 'done' }])));
  const turn = invoke(createRuntimeStore(), { invokeAgent: () => stream, reattachAgent });
  await vi.runAllTimersAsync();
  expect(await turn).toMatchObject(result);
  expect(reattachAgent).toHaveBeenCalledTimes(reattached);
});

// No signal is passed here, so the error's type alone has to mark the turn as aborted. Otherwise
// the missing "done" would be reported as a lost stream.
test("a transport's AbortError doesn't mark the reply as failed", async () => {
  const store = createRuntimeStore();
  await invoke(store, {
    invokeAgent() {
      throw new DOMException('aborted', 'AbortError');
    },
  });
  expect(replies(store)).toMatchObject([{ status: 'done' }]);
});

test('an aborted turn ends without an error, even while waiting to reconnect', async () => {
  const stop = new AbortController();
  const store = createRuntimeStore();
  const turn = invoke(store, { invokeAgent: () => broken(...numbered([text])) }, stop.signal);
  // At 100 ms the turn is inside the first reconnect wait, which lasts 500 ms.
  await vi.advanceTimersByTimeAsync(100);
  stop.abort();
  expect(await turn).toMatchObject({ ok: true });
  expect(replies(store)).toMatchObject([{ text: 'Hi', status: 'done' }]);
  // The abort must also clear the timer of that wait, not just settle the turn.
  expect(vi.getTimerCount()).toBe(0);
});

/**
 * The text doubles as the id, so messages in one store need different texts.
 */
const message = (agentName: string, role: AgentMessage['role'], text: string): AgentMessage => ({
  id: text,
  agentName,
  role,
  kind: `${role}-text`,
  text,
  status: 'done',
});
const reattach = (store: RuntimeStore, reattachAgent: RuntimeTransport['reattachAgent']) =>
  reattachAgentTurn({ ...place, startedAt: 1, store, transport: scriptedTransport({ reattachAgent }) });

// The partial reply is everything "main" wrote after its last prompt, here "half an an" and
// "swer". The other agent's message in between stays. The replayed "Hi" doesn't contain the stored
// "swer", so it is put in place only once the turn has ended with the error.
test('a reattached turn is replayed from its start and replaces its partial reply, but binds nothing', async () => {
  const store = createRuntimeStore({
    messages: [
      message('main', 'assistant', 'old answer'),
      message('main', 'user', 'question'),
      message('main', 'assistant', 'half an an'),
      message('other', 'assistant', 'its own'),
      message('main', 'assistant', 'swer'),
    ],
  });
  const reattachAgent = vi.fn(() =>
    streamOf(
      ...numbered([
        text,
        { type: 'binding', updates: { 'state.x': 1, $y: 2, z: 3 } },
        { type: 'error', message: 'broke', code: 'agent_error' },
      ]),
    ),
  );
  const result = await reattach(store, reattachAgent);
  expect(result).toEqual({ sawTerminal: true, error: 'broke', errorCode: 'agent_error' });
  expect(reattachAgent.mock.calls[0]).toMatchObject([{ fromSeq: -1 }]);
  expect(store.getState().messages.map(({ text }) => text)).toEqual(['old answer', 'question', 'its own', 'Hi']);
  // The bound values appear neither in the result above nor in the store's state.
  expect(store.getState().state).toEqual({});
});

test('a replay is shown once it has more than the stored reply, in its place', async () => {
  const store = createRuntimeStore({ messages: [message('main', 'user', 'A?'), message('main', 'assistant', 'So')] });
  const { messages: stored, appendMessage } = store.getState();
  const stream = new FedStream<AgentStreamItem>();
  // Only the first subscription, from -1, gets the fed stream. Later ones end at once, so the
  // reconnect attempts run out after stream.end().
  const turn = reattach(store, ({ fromSeq }) => (fromSeq === -1 ? stream : streamOf()));
  const feed = async (...events: AgentStreamEvent[]) => {
    stream.push(...numbered(events));
    await vi.advanceTimersByTimeAsync(0);
    return store.getState();
  };
  const repeated: AgentStreamEvent[] = [
    { type: 'thinking', text: 'Hm' },
    { type: 'assistant-text', text: 'So' },
  ];
  // The replay so far ends with the stored "So", so it brings nothing new: the messages stay and
  // no activity starts.
  expect(await feed(...repeated)).toMatchObject({ messages: stored, activities: [] });
  // A newer prompt now follows the stored reply, which shows that the replay goes where that reply
  // was and not at the end.
  appendMessage(message('main', 'user', 'B?'));
  // "So it is" contains "So" but doesn't end with it, so the replay now counts as news and
  // replaces the stored message.
  const { messages, activities } = await feed({ type: 'assistant-text', text: 'So it is' });
  expect([messages.map(({ text }) => text), activities.length]).toEqual([['A?', 'So it is', 'B?'], 1]);
  stream.end();
  await vi.runAllTimersAsync();
  expect(await turn).toEqual({ sawTerminal: false, error: LOST.error, errorCode: LOST.errorCode });

  const whole = createRuntimeStore({ messages: stored });
  await reattach(whole, () => streamOf(...numbered([...repeated, { type: 'done' }])));
  // A finished replay with the same final text changes nothing: toBe requires the very same array,
  // so the stored messages weren't even rewritten.
  expect(whole.getState().messages).toBe(stored);
});
