/*
 * Runs action chains through `executeAppBehavior` and compares what it reports: state, rows,
 * errors, trace, toasts and navigation targets. `operations` plays the backend with one small
 * table and records the context of each call, while `spec`, `set` and `call` build documents and
 * actions. The cases cover a chain that succeeds, failures before, during and after a chain, the
 * chain an app starts with, and agents.
 */
import { expect, test, vi } from 'vitest';
import type { AppSpec } from '../dsl/document/app-spec.ts';
import type { Action, ActionList } from '../dsl/primitives/actions.ts';
import { executeAppBehavior } from './execute-app-behavior.ts';

const todos = { schema: { title: 'string' } };
/**
 * `more` replaces whole top-level keys, so a test that passes `pages` loses the default home page.
 */
const spec = (more: Partial<AppSpec> = {}): AppSpec =>
  ({ version: '0.1', meta: { name: 'Test' }, pages: { home: { type: 'Page', children: [] } }, ...more }) as AppSpec;

/** In-memory operations over one small table. */
function operations() {
  const rows: unknown[] = [{ title: 'old' }];
  const seen: unknown[] = [];
  const invokeOperation = async (operation: string, params: Record<string, unknown>, context: object) => {
    seen.push(context);
    // `push` returns the new length, so the first call gives 2: one row is there from the start.
    if (operation === 'add') return rows.push(params);
    if (operation === 'count') return `${params.of}: ${rows.length}`;
    // A copy, because the runner keeps the rows it read before the chain: the same array would
    // grow with the next `add`.
    if (operation === 'platform.db.query' && params.collection === 'todos') return [...rows];
    // Not an array, so `rowsOf` turns it into an empty list instead of failing.
    if (params.collection === 'odd') return 'no list';
    throw new Error(`no ${params.collection ?? operation}`);
  };
  return { invokeOperation, seen };
}

const set = (target: string, value: string): Action => ({ type: 'state.set', target, value });
const call = (operation: string, more: object = {}): Action => ({ type: 'operation.call', operation, ...more });
const ctx = { tenantId: 'owner', appId: 'app' };

test('a chain reads a snapshot of collections, but live queries', async () => {
  const { invokeOperation, seen } = operations();
  const document = spec({
    data: { collections: { todos }, queries: { count: { operation: 'count', params: { of: '{{ state.name }}' } } } },
  });
  const result = await executeAppBehavior({
    spec: document,
    ctx,
    invokeOperation,
    initialState: { name: 'A' },
    thisValue: (context: { state: object }) => context.state,
    actions: [
      set('before', '{{ query.count }} {{ queryState.count.loading }}'),
      call('add', { params: { title: '{{ this.name }}' } }),
      // Lets the refetch after a write finish.
      call('count', { params: { of: 'x' }, writeTo: 'state.direct' }),
      set('after', '{{ query.count }}, {{ collection.todos.length }} row, {{ runtime.locale }}'),
      { type: 'navigate', to: 'home' },
      { type: 'ui.toast', message: 'Done' },
      { type: 'ui.toast', message: 'Done' },
    ],
  });
  // The null locale becomes empty text, and the repeated toast appears once. The trace has no
  // fetches of the declared query, because these don't go through `traced`. `phase: 'final'` is
  // only in the trace: the operation itself gets just the collection.
  expect(result).toEqual({
    finalState: { name: 'A', before: 'A: 1 false', direct: 'x: 2', after: 'A: 2, 1 row, ' },
    finalCollections: { todos: [{ title: 'old' }, { title: 'A' }] },
    errors: [],
    opTrace: [
      { operation: 'platform.db.query', params: { collection: 'todos' }, ok: true, result: '1 rows' },
      { operation: 'add', params: { title: 'A' }, ok: true, result: 2 },
      { operation: 'count', params: { of: 'x' }, ok: true, result: 'x: 2' },
      { operation: 'platform.db.query', params: { collection: 'todos', phase: 'final' }, ok: true, result: '2 rows' },
    ].map(entry => ({ ...entry, ms: expect.any(Number) })),
    toasts: [{ message: 'Done', variant: 'info' }],
    navIntents: ['home'],
  });
  expect(seen[0]).toEqual({ ...ctx, specOverride: document });
});

// `onError: 'silent'` shows no toast, but `runOperation` has noted the error before it throws
// again. The chain stops there, so `never` isn't set, yet the final rows are still read.
test('each failure is reported with its phase, and the run continues where it can', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const result = await executeAppBehavior({
    spec: spec({
      data: { collections: { todos, gone: todos, odd: todos }, queries: { bad: { operation: 'broken' } } },
    }),
    ctx: { ...ctx, sessionId: 'sched-1' },
    invokeOperation: operations().invokeOperation,
    actions: [call('missing', { onError: 'silent' }), set('never', 'x')],
  });
  warn.mockRestore();
  expect(result.errors).toEqual([
    { phase: 'prewarm', opName: 'platform.db.query', message: "collection 'gone': no gone" },
    { phase: 'prewarm', opName: 'broken', message: "query 'bad': no broken" },
    { phase: 'operation', opName: 'missing', message: 'no missing' },
    { phase: 'finalize', opName: 'platform.db.query', message: "final collection 'gone': no gone" },
  ]);
  // `gone` is missing because its read threw, while `odd` is an empty list because its read gave
  // no array.
  expect([result.finalCollections, result.toasts, result.finalState]).toEqual([
    { todos: [{ title: 'old' }], odd: [] },
    [],
    {},
  ]);
  expect(result.opTrace).toContainEqual(expect.objectContaining({ params: { collection: 'odd' }, result: 'no list' }));
});

// `state.done` has no value, and a filter without `done` would match more rows. `assertFilterKept`
// throws inside the traced call, so the trace has the failure, but `seen` stays empty: the
// operation isn't invoked.
test('a delete rejected for an undefined filter value is a failure', async () => {
  const { invokeOperation, seen } = operations();
  const params = { collection: 'todos', where: { list: 'home', done: '{{ state.done }}' } };
  const actions = [call('platform.db.delete', { params, onError: 'silent' })];
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { errors, opTrace } = await executeAppBehavior({ spec: spec(), ctx, invokeOperation, actions });
  warn.mockRestore();
  const message = expect.stringContaining('no value for done');
  expect(errors).toEqual([{ phase: 'operation', opName: 'platform.db.delete', message }]);
  expect([opTrace, seen]).toMatchObject([[{ operation: 'platform.db.delete', ok: false }], []]);
});

test('without actions, onCreate and onMount of the first page run', async () => {
  const onMount: ActionList = [set('b', '{{ state.a }}')];
  const app = (onCreate: ActionList) =>
    spec({ session: { scope: 'app', onCreate }, pages: { home: { type: 'Page', children: [], onMount } } });
  const run = async (onCreate: ActionList) => {
    const { invokeOperation } = operations();
    return (await executeAppBehavior({ spec: app(onCreate), ctx, invokeOperation })).finalState;
  };
  // `b` copies `a`, so it is '1' only if onCreate runs first.
  expect(await run([set('a', '1')])).toEqual({ a: '1', b: '1' });
  // Both lists form one chain, so the failed call in onCreate leaves no `b` behind.
  expect(await run([call('missing')])).toEqual({});
});

// The columns are session, agent, message of the first toast, and final `state.x`. An agent that
// fails shows a toast and leaves `errors` empty.
test.each([
  [undefined, undefined, 'No active session — cannot invoke agent', undefined],
  ['s', undefined, 'Agent error: headless-agent-unsupported', undefined],
  ['s', async () => ({ ok: true, finalText: '', bindingUpdates: { 'state.x': 1 } }), undefined, 1],
])('an agent in session %s', async (sessionId, invokeAgent, toast, x) => {
  const invoke: Action = {
    type: 'agent.invoke',
    agent: 'main',
    prompt: 'Hi',
    outputSchema: {},
    binding: { x: 'state.x' },
  };
  const { invokeOperation } = operations();
  const actions = [invoke];
  const result = await executeAppBehavior({
    spec: spec(),
    ctx: { ...ctx, sessionId },
    invokeOperation,
    invokeAgent,
    actions,
  });
  expect([result.toasts[0]?.message, result.finalState.x, result.errors]).toEqual([toast, x, []]);
});
