import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ActionList, AgentInvoke } from '#platform/dsl/primitives/actions.ts';
import { FedStream, numbered, scriptedTransport, streamOf } from '#test/fakes/scripted-transport.ts';
import { createQueryManager } from '../queries/query-manager.ts';
import { type AgentActivity, createRuntimeStore } from '../state/store.ts';
import type {
  AgentInvokeRequest,
  AgentStreamEvent,
  AgentStreamItem,
  InvokeOutcome,
  SessionState,
} from '../transport/transport.ts';
import type { PageActionDeps } from './action-deps.ts';
import { dispatch } from './dispatcher.ts';
import { resumePendingInvokes } from './invoke-resumer.ts';
import { findInvokeOutcome, type PendingInvokeRecord, readPendingInvokes } from './pending-invoke.ts';

const START = Date.UTC(2026, 0, 1);
beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const minutes = 60_000;

/** A fake service that runs turns with or without a subscriber and stores their outcomes. */
function service() {
  const turns: { request: AgentInvokeRequest; signal: AbortSignal | undefined; stream: FedStream<AgentStreamItem> }[] =
    [];
  const outcomes: InvokeOutcome[] = [];
  const calls: unknown[] = [];
  const polls: number[] = [];
  let answerPolls: Promise<unknown> = Promise.resolve();
  const transport = scriptedTransport({
    invokeAgent(request, options) {
      const stream = new FedStream<AgentStreamItem>();
      turns.push({ request, signal: options?.signal, stream });
      return stream;
    },
    async fetchInvokeOutcomes() {
      polls.push(Date.now() - START);
      await answerPolls;
      return [...outcomes];
    },
    async runOperation({ operation, params }) {
      if (operation !== 'platform.db.query') calls.push(params);
      return { result: null };
    },
  });
  const record = (output: unknown, more: Partial<InvokeOutcome> = {}) => {
    const { request } = turns.at(-1) ?? {};
    outcomes.push({ invokeId: request?.invokeId ?? null, status: 'ok', output, at: Date.now(), ...more });
  };
  return {
    transport,
    turns,
    outcomes,
    calls,
    polls,
    record,
    holdPolls: (until: Promise<unknown>) => (answerPolls = until),
    /** Ends the turn with this output and stores the outcome. */
    async finish(summary: string) {
      record({ summary });
      const updates = Object.fromEntries(
        Object.values(turns.at(-1)?.request.binding ?? {}).map(target => [target, summary]),
      );
      turns.at(-1)?.stream.push(...numbered([{ type: 'binding', updates }, { type: 'done' }]));
      turns.at(-1)?.stream.end();
      await pass();
    },
  };
}

/** Opens a page on the state that the previous one saved. */
function openPage(
  transport: PageActionDeps['transport'],
  saved: SessionState = {},
  { onMount = [], activities = [] }: { onMount?: ActionList; activities?: AgentActivity[] } = {},
) {
  const store = createRuntimeStore({ state: saved });
  const life = new AbortController();
  const deps: PageActionDeps & { sessionId: string } = {
    store,
    qm: createQueryManager(store, { appId: 'app', transport }),
    appId: 'app',
    sessionId: 'session',
    transport,
    t: key => `[${key}]`,
    signal: life.signal,
  };
  const currentContext = () => ({ state: store.getState().state, collection: {}, __phase: 'render' as const });
  const run = (actions: ActionList, self?: object) =>
    dispatch(actions, { ...deps, evalCtx: { ...currentContext(), this: self } });
  void run(onMount);
  void resumePendingInvokes({ ...deps, currentContext, activities });
  return {
    store,
    run,
    state: () => store.getState().state,
    toasts: () => store.getState().toasts.map(({ message, variant }) => `${variant}: ${message}`),
    /** Unmounts the page and returns the saved session. */
    leave(): SessionState {
      life.abort();
      return JSON.parse(JSON.stringify(store.getState().state));
    },
  };
}

const ask = (more: Partial<AgentInvoke> = {}): AgentInvoke => ({
  type: 'agent.invoke',
  agent: 'main',
  prompt: 'Sum up',
  outputSchema: {},
  binding: { summary: 'state.summary' },
  ...more,
});
const tell: ActionList = [
  { type: 'assign', target: 'text', value: '{{ state.summary }} for {{ this.name }}' },
  { type: 'operation.call', operation: 'tell', params: { text: '{{ $.text }}' } },
];
const told = [{ text: 'Short for Ann' }];
const ann = { name: 'Ann' };

test('a chain awaits its agent and continues in the same page', async () => {
  const { transport, turns, calls, finish } = service();
  const page = openPage(transport);
  void page.run([ask(), ...tell], ann);
  await pass();
  const [record] = readPendingInvokes(page.state());
  expect(record).toMatchObject({ agentName: 'main', tail: tell, thisCtx: ann, startedAt: START });
  expect(turns[0]?.request).toMatchObject({ prompt: 'Sum up', invokeId: record?.id });
  await finish('Short');
  expect(calls).toEqual(told);
  expect(readPendingInvokes(page.leave())).toEqual([]);
});

test('reopened while the agent runs: only the new page continues the chain', async () => {
  const { transport, turns, calls, polls, finish } = service();
  const first = openPage(transport);
  const chain = first.run([ask(), ...tell], ann);
  await pass(1000);
  const second = openPage(transport, first.leave());
  // The old page keeps answering the agent's calls, and the new one waits for it without a timeout.
  await pass(6 * minutes);
  expect([turns[0]?.signal, polls]).toEqual([undefined, []]);
  const left = first.state();
  await finish('Short');
  await chain;
  expect(first.state()).toBe(left);
  expect(second.state().summary).toBe('Short');
  expect(calls).toEqual(told);
  expect(readPendingInvokes(second.leave())).toEqual([]);
});

test('the agent finishes while the page is closed: the next page continues the chain', async () => {
  const { transport, calls, finish } = service();
  const first = openPage(transport);
  void first.run([ask(), ...tell], ann);
  await pass();
  const saved = first.leave();
  await finish('Short');
  expect(calls).toEqual([]);
  await pass(10 * minutes);
  const second = openPage(transport, saved);
  await pass();
  expect([second.state().summary, calls]).toEqual(['Short', told]);
});

test('reopened on a state saved before the chain continued: nothing runs twice', async () => {
  const { transport, calls, finish } = service();
  const first = openPage(transport);
  void first.run([ask(), ...tell], ann);
  await pass();
  const early = JSON.parse(JSON.stringify(first.state()));
  await finish('Short');
  first.leave();
  const second = openPage(transport, early);
  await pass(minutes);
  expect(calls).toEqual(told);
  expect(readPendingInvokes(second.leave())).toEqual([]);
});

test('a chain started on mount is not resumed by the same page', async () => {
  const { transport, calls, polls, finish } = service();
  openPage(transport, {}, { onMount: [ask(), ...tell] });
  await pass(minutes);
  await finish('Short');
  await pass(minutes);
  expect([calls, polls]).toEqual([[{ text: 'Short for ' }], []]);
});

test('closed while polling for the outcome: the record stays for the next page', async () => {
  const { transport, calls, holdPolls, finish } = service();
  const first = openPage(transport);
  void first.run([ask(), ...tell], ann);
  await pass();
  const saved = first.leave();
  await finish('Short');
  const { promise, resolve } = Promise.withResolvers<void>();
  holdPolls(promise);
  const second = openPage(transport, saved);
  await pass();
  const savedAgain = second.leave();
  resolve();
  await pass();
  expect([second.state().summary, calls]).toEqual([undefined, []]);
  openPage(transport, savedAgain);
  await pass();
  expect(calls).toEqual(told);
});

test('a step that starts after unmount saves no continuation', async () => {
  const { transport, turns, calls, finish } = service();
  const page = openPage(transport);
  page.leave();
  void page.run([ask(), ...tell], ann);
  await pass();
  expect(turns[0]?.request.invokeId).toBeUndefined();
  expect(readPendingInvokes(page.state())).toEqual([]);
  await finish('Short');
  expect(calls).toEqual(told);
});

test('the next page binds the output of a final step, but only to state targets', async () => {
  const { transport, turns, finish } = service();
  const first = openPage(transport);
  void first.run([ask()]);
  await pass();
  const saved = first.leave();
  await finish('Short');
  const second = openPage(transport, saved);
  await pass();
  expect(second.state().summary).toBe('Short');
  void second.run([ask({ binding: { summary: '$.x' } })]);
  await pass();
  expect(turns[1]?.request.invokeId).toBeUndefined();
});

test('a lost stream shows a toast and keeps the record', async () => {
  const { transport, turns, calls, record } = service();
  const first = openPage(transport);
  void first.run([ask(), ...tell], ann);
  await pass();
  turns[0]?.stream.end();
  await pass();
  expect(first.toasts()).toEqual(['error: [agentStreamLost]']);
  record({ summary: 'Short' });
  openPage(transport, first.leave());
  await pass();
  expect(calls).toEqual(told);
});

const waiting = (more: Partial<PendingInvokeRecord> = {}): SessionState => {
  const record = { id: 'r1', agentName: 'main', tail: tell, local: {}, startedAt: START, ...more };
  return { __pendingInvokes: { [record.id]: record } };
};

test('polls for the outcome with backoff', async () => {
  const { transport, polls, calls, record } = service();
  openPage(transport, waiting({ id: 'slow', binding: { summary: 'state.summary' }, thisCtx: ann }));
  await pass(40_000);
  record({ summary: 'Short' }, { invokeId: 'slow' });
  await pass(60_000);
  expect(polls).toEqual([0, 2000, 6000, 14_000, 30_000, 60_000]);
  expect(calls).toEqual(told);
});

test.each([
  ['a day later', 25 * 60 * minutes, true, 0, [], false],
  ['too late', 10 * minutes, true, 1, ['error: [agentError]'], false],
  ['too late, without an answer', 10 * minutes, false, 1, [], true],
])('a record without an outcome, opened %s', async (_, age, online, polled, toasts, kept) => {
  const { transport, polls, holdPolls } = service();
  if (!online) holdPolls(Promise.reject(new Error('offline')));
  const page = openPage(transport, waiting({ startedAt: START - age }));
  await pass(minutes);
  expect([polls.length, page.toasts()]).toEqual([polled, toasts]);
  expect(readPendingInvokes(page.state()).length === 1).toBe(kept);
});

test.each([
  ['ends', ['Short'], []],
  ['is lost', undefined, [{ agentName: 'main' }]],
])('a turn in its seventh minute is awaited. Its stream %s', async (end, summary, kept) => {
  const { transport, outcomes, polls } = service();
  const stream = new FedStream<AgentStreamItem>();
  const activities: AgentActivity[] = [{ id: 'a', kind: 'agent', agentName: 'main', startedAt: START }];
  const id = `long turn that ${end}`;
  const saved = waiting({ id, binding: { summary: 'state.summary' }, tail: [], startedAt: START - 7 * minutes });
  const reattachAgent: PageActionDeps['transport']['reattachAgent'] = ({ fromSeq }) =>
    fromSeq === -1 ? stream : streamOf();
  const page = openPage({ ...transport, reattachAgent }, saved, { activities });
  stream.push(...numbered([{ type: 'progress', status: 'Reading' }]));
  await pass(10 * minutes);
  if (end === 'ends') stream.push(...numbered([{ type: 'done' }], 2));
  stream.end();
  await pass(1000);
  // The service stores the outcome a little later.
  if (end === 'ends') outcomes.push({ invokeId: id, status: 'ok', output: { summary: 'Short' }, at: Date.now() });
  await pass(10 * minutes);
  expect(polls.length).toBeGreaterThan(0);
  expect([page.state().summary, page.toasts()]).toEqual([summary?.[0], []]);
  expect(readPendingInvokes(page.state())).toMatchObject(kept);
});

test('a turn that has ended is not awaited, although the service keeps its stream open', async () => {
  const { transport, calls, record } = service();
  const activities: AgentActivity[] = [{ id: 'a', kind: 'agent', agentName: 'main', startedAt: START }];
  record({ summary: 'Short' }, { invokeId: 'open' });
  const saved = waiting({ id: 'open', binding: { summary: 'state.summary' }, thisCtx: ann });
  openPage({ ...transport, reattachAgent: () => new FedStream<AgentStreamItem>() }, saved, { activities });
  await pass();
  expect(calls).toEqual(told);
});

test.each([
  ['agent_request_budget', 'agentRequestBudget'],
  ['agent_stream_lost', 'agentError'],
  [undefined, 'agentError'],
])('a turn that failed with %s drops the continuation and shows why', async (errorCode, text) => {
  const { transport, calls, record } = service();
  const id = `failed with ${errorCode}`;
  record(undefined, { invokeId: id, status: 'error', errorCode });
  const page = openPage(transport, waiting({ id }));
  await pass();
  expect([page.toasts(), calls]).toEqual([[`error: [${text}]`], []]);
  expect(readPendingInvokes(page.state())).toEqual([]);
});

test('an outcome without an id matches only a single plausible record', () => {
  const [record] = readPendingInvokes(waiting({ startedAt: 10 })) as [PendingInvokeRecord];
  const nameless = { status: 'ok', output: {}, at: 20 } as const;
  const outcomes: InvokeOutcome[] = [
    { ...nameless, at: 9 },
    { ...nameless, at: 50, agentName: 'other' },
    { ...nameless, at: 60, invokeId: 'r2' },
    { ...nameless, at: 70, output: undefined },
    { ...nameless, at: 11 },
    nameless,
  ];
  expect(findInvokeOutcome(record, outcomes, 1)).toBe(nameless);
  expect(findInvokeOutcome(record, outcomes, 2)).toBeNull();
  const named = { invokeId: 'r1', status: 'error', at: 1 } as const;
  expect(findInvokeOutcome(record, [...outcomes, named], 2)).toBe(named);
});

test('an action whose agent still runs is refused, unless it may run in parallel', async () => {
  const { transport, turns } = service();
  const page = openPage(transport);
  const [one, many] = [ask(), ask({ concurrency: 'parallel' })];
  for (const action of [one, one, many, many]) void page.run([action]);
  await pass();
  expect(turns).toHaveLength(3);
  expect(page.toasts()).toEqual(['info: [agentStillRunning]']);
  turns[0]?.stream.push(...numbered([{ type: 'done' }])).end();
  await pass();
  void page.run([one]);
  await pass();
  expect(turns).toHaveLength(4);
});

test.each([
  [
    { code: 'agent_max_turns' },
    "error: The assistant couldn't finish this step. Please try again or simplify your request.",
  ],
  [{ code: 'other' }, 'error: Agent error: broke'],
  [{ message: 'agent_busy' }, 'info: Agent is still running'],
])('without a translator, a failed turn is reported in English: %j', async (error, text) => {
  const { transport, turns } = service();
  const page = openPage(transport);
  const { store } = page;
  const evalCtx = { state: {}, collection: {}, runtime: { locale: 'ja', timezone: null, viewer: null } };
  const qm = createQueryManager(store, { appId: 'app', transport });
  void dispatch([ask({ prompt: '{{ null }}', locale: '{{ "" }}' })], {
    store,
    qm,
    appId: 'app',
    sessionId: 's',
    transport,
    evalCtx,
  });
  await pass();
  expect(turns[0]?.request).toMatchObject({ prompt: '{{ null }}', locale: 'ja' });
  turns[0]?.stream.push(...numbered([{ type: 'error', message: 'broke', ...error } as AgentStreamEvent])).end();
  await pass();
  expect(page.toasts()).toEqual([text]);
});
