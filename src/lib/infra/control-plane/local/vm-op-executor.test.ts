/*
 * Runs bodies, given as source text, through a real `VmOpExecutor` and compares the envelopes that
 * come back. Host calls reach a stub that echoes method and params, so a row also shows what the
 * context sent to the host. The later tests use a counter in a context's globals to observe the
 * cache, and count dispatches to observe an abort.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { OpRunRequest } from './op-executor.ts';
import { VmOpExecutor } from './vm-op-executor.ts';

const refused = { ok: false, error: 'refused', code: 'no_luck', expected: true } as const;

/**
 * The refusal for a filter field that was written but would vanish from the JSON, because its
 * value is undefined or a function.
 */
const lost = (operation: string, field: string) => ({
  ok: false,
  error: `platform.db.${operation} would reach rows it was not meant for: its filter has no value for ${field}`,
  code: 'invalid_params',
  expected: true,
});

const requestFor = (body: string): OpRunRequest => {
  // The body doubles as `codeHash`, which is part of the cache key, so equal bodies share a
  // context within one executor and different bodies never do.
  const scope = { tenantId: 'owner', appId: 'app', viewer: null };
  return { opName: 'op', appId: 'app', body, codeHash: body, params: undefined, scope };
};

const run = (executor: VmOpExecutor, body: string) =>
  executor.run(requestFor(body), {
    dispatch: async (method, params) =>
      method === 'platform.fail' ? refused : { ok: true, value: { method, params } },
  });

// A dropped filter field is refused only where it could widen the match: a delete by `_id` may
// lose `_version`, but an update by `project` may not lose `tag`. `operations.then` has to be
// undefined (null in JSON), or awaiting `operations` would make a host call.
test.for([
  ['async () => {}', { ok: true }],
  [
    'async () => ({ at: new Date(0), gone: undefined, act() {} })',
    { ok: true, value: { at: '1970-01-01T00:00:00.000Z' } },
  ],
  ['async (params, { operations }) => [operations.then, await operations]', { ok: true, value: [null, {}] }],
  [
    'async (params, ctx) => ctx.operations.own({ a: 1 })',
    { ok: true, value: { method: 'app.execOp', params: { operationName: 'own', params: { a: 1 } } } },
  ],
  [
    'async (params, ctx) => ctx.operations["platform.db.aggregate"]()',
    { ok: true, value: { method: 'platform.db.aggregate' } },
  ],
  [
    'async (params, ctx) => ctx.db.delete({ collection: "notes", where: { _version: undefined, _id: "a" } })',
    { ok: true, value: { method: 'platform.db.delete', params: { collection: 'notes', where: { _id: 'a' } } } },
  ],
  ['async (params, ctx) => ctx.db.update({ where: { project: "p", tag: undefined } })', lost('update', 'tag')],
  ['async (params, ctx) => ctx.db.increment({ where: { project: "p", tag: "".trim } })', lost('increment', 'tag')],
  [
    'async (params, ctx) => ctx.db.delete({ collection: "notes", where: { _id: undefined, n: 1 } })',
    lost('delete', '_id'),
  ],
  [
    'async (params, ctx) => ctx.db.query({ collection: "people", where: { email: params?.email }, limit: 1 })',
    lost('query', 'email'),
  ],
  // These may mean any row.
  ...['limit: 2', 'limit: 1, orderBy: [{ field: "age" }]', 'limit: 1, where: {}'].map(
    more =>
      [
        `async (params, ctx) => (await ctx.db.query({ where: { email: undefined }, ${more} })).params.where`,
        { ok: true, value: {} },
      ] as const,
  ),
  // Errors from host calls can be caught or rethrown.
  ['async (params, ctx) => ctx.operations["platform.fail"]()', refused],
  [
    'async (params, ctx) => ctx.operations["platform.fail"]().catch(error => error.code)',
    { ok: true, value: 'no_luck' },
  ],
  [
    'async () => { throw Object.assign(new Error("own"), { code: "mine" }); }',
    { ok: false, error: 'own', code: 'mine' },
  ],
  ['async () => { throw "text"; }', { ok: false, error: 'text' }],
  [
    'async () => { throw Object.create(null); }',
    { ok: false, error: 'The operation failed without a readable error.' },
  ],
  ['async () => 1n', { ok: false, error: 'Do not know how to serialize a BigInt' }],
  ['async () => {', { ok: false, error: "Unexpected token ')'" }],
  ['{}', { ok: false, error: 'op body must evaluate to an async function expression' }],
] as const)('%s', async ([body, envelope]) => {
  expect(await run(new VmOpExecutor(), body)).toEqual(envelope);
});

// Eviction goes by creation, not by last use. With room for two, `c` evicts `a` although `a` has
// just run, so `b` still counts to 2, and the last `a` starts again at 1 in a new context.
test('the oldest context is evicted when the cache is full', async () => {
  const executor = new VmOpExecutor({ maxCached: 2 });
  const counting = (name: string) => `async () => (globalThis.${name} = (globalThis.${name} ?? 0) + 1)`;
  const counts = [];
  for (const name of ['a', 'b', 'a', 'c', 'b', 'a']) counts.push(await run(executor, counting(name)));
  expect(counts.map(envelope => envelope.ok && envelope.value)).toEqual([1, 1, 2, 1, 2, 1]);
});

test.for(['await endless()', 'endless()'])('a body makes no more calls once its run is aborted: %s', async end => {
  const limit = new AbortController();
  const dispatch = vi.fn(async () => {
    // Waiting for a turn of the event loop lets timers run between the calls. Otherwise the
    // endless loop would starve `waitFor`, and the abort would never come.
    await nextTurn();
    return { ok: true } as const;
  });
  // `onLateCalls` passes a promise to `resolve`, so this one settles only when that one does,
  // which is when the run has ended.
  const lateCalls = Promise.withResolvers<void>();
  const body = `async (params, ctx) => { const endless = async () => { for (;;) await ctx.db.insert(); }; ${end}; }`;
  const request = { ...requestFor(body), signal: limit.signal, onLateCalls: lateCalls.resolve };
  const running = new VmOpExecutor().run(request, { dispatch });
  // Without an await in the body, the run finishes while its loop goes on. With one, `running`
  // never settles, so it must not be awaited.
  if (end === 'endless()') expect(await running).toEqual({ ok: true });
  await vi.waitFor(() => expect(dispatch.mock.calls.length).toBeGreaterThan(2));
  limit.abort();
  if (end === 'endless()') await lateCalls.promise;
  const { length } = dispatch.mock.calls;
  for (let turn = 0; turn < 10; turn++) await nextTurn();
  expect(dispatch).toHaveBeenCalledTimes(length);
});
