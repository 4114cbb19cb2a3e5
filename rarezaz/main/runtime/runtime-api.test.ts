/*
 * Drives `RuntimeApi` end to end: a real runtime, booted in a temporary folder, runs the
 * operations, while a fake cloud service answers whatever is forwarded. The runtime, the service
 * and the two apps are set up once and shared, so rows written by one test are still there for the
 * next, and tests either clear them or compare counts before and after. The session and the token
 * are renewed before each test. A test that changes the service's answers or the database's limits
 * puts them back, as later tests use the same instances.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { writeSessionLog } from '#modules/apps/logs/session-logs.ts';
import { getSessionState } from '#modules/apps/sessions/session-state.ts';
import { createSession, getSession } from '#modules/apps/sessions/session-store.ts';
import type { RunOperationCall } from '#rarezaz/shared/api.ts';
import { CloudService, dropConnection } from '#test/fakes/cloud-service.ts';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { addApp, appSpec } from '#test/support/data/platform-data.ts';
import { type CloudClient, openCloudClient } from '../cloud/cloud.ts';
import type { RarezazRuntime } from './rarezaz-runtime.ts';
import { bootRarezazRuntime } from './rarezaz-runtime.ts';
import { RuntimeApi } from './runtime-api.ts';

let userData: string;
let service: CloudService;
let cloud: CloudClient;
let runtime: RarezazRuntime;
let api: RuntimeApi;
let owner: string;
let sessionId: string;

/**
 * An operation without an `effect` doesn't count as read-only: `plant` is declared without one,
 * and the agent tests expect it to be refused.
 */
const operation = (body: string, more = {}) => ({ description: 'An operation', body, ...more });
const whoAmI = operation('async (params, ctx) => ctx.viewer', { effect: 'read' });
/**
 * Declares itself read-only but inserts a row, so it passes a check of the declaration and can
 * only be stopped while it runs.
 */
const writingInside = operation(
  "async (params, ctx) => ctx.db.insert({ collection: 'plants', rows: [{ name: 'x' }] })",
  {
    effect: 'read',
  },
);

// The order matters: the client needs the URL of the started service, the runtime needs the
// client, and the API needs both.
beforeAll(async () => {
  userData = mkdtempSync(join(tmpdir(), 'kivo-runtime-api-'));
  const shell = new RecordingShell({ paths: { userData } });
  service = await CloudService.start();
  cloud = openCloudClient(shell, service.url);
  runtime = await bootRarezazRuntime(shell, cloud);
  api = new RuntimeApi(runtime, cloud);
  owner = runtime.viewer.user.id;
  // `guide` may call only `count`, and `silent` has no list at all; the allow-list tests rely on
  // both. `whoAmI` is on neither list, so an agent gets it only through the list of its turn.
  const spec = appSpec({
    data: { collections: { plants: { schema: { name: 'string' } } } },
    access: { roles: ['gardener', 'guide'].map(id => ({ id, label: id })) },
    session: { titleHint: { from: ['topic'], expression: 'state.title' } },
    agents: { guide: { mode: 'main', allowedOperations: ['count'] }, silent: { mode: 'sub' } },
    operations: {
      whoAmI,
      count: operation("async (params, ctx) => (await ctx.db.query({ collection: 'plants' })).length", {
        effect: 'read',
      }),
      sneaky: writingInside,
      // A custom operation with a platform-style name.
      'platform.sneaky': writingInside,
      plant: operation(
        "async (params, ctx) => ctx.db.insert({ collection: 'plants', rows: [{ name: params.name }] })",
        {
          paramsSchema: { name: 'string' },
        },
      ),
      // Nobody awaits the updates.
      water: operation(`async (params, ctx) => {
        const some = await ctx.db.query({ collection: 'beds', limit: 20 });
        some.forEach(async ({ _id }) => ctx.db.update({ collection: 'beds', where: { _id }, patch: { isWet: true } }));
      }`),
      refuse: operation("async () => { throw Object.assign(new Error('Out of soil'), { code: 'no_soil' }) }"),
    },
  });
  await addApp('garden', owner, { spec });
  // Has the same owner as `garden`, so that a call with the wrong app fails because of its session
  // and not because the app can't be loaded.
  await addApp('other', owner);
});
afterAll(async () => {
  // The runtime goes first, as its database lies in the folder that is removed last.
  await runtime.close();
  await service.close();
  rmSync(userData, { recursive: true });
});
beforeEach(async () => {
  // A session is auto-named at most once and keeps its saved state, so tests sharing one would
  // depend on their order.
  ({ id: sessionId } = await createSession(owner, 'garden', { userId: owner }));
  await cloud.setToken(service.issueToken());
});

/**
 * Without overrides this is a valid call, so each test states just what it changes.
 */
const run = (call: Partial<RunOperationCall>) =>
  api.runOperation({ appId: 'garden', operation: 'whoAmI', sessionId, ...call });

describe('operations of a window', () => {
  // No role was granted to the device user; being the owner is enough to hold both.
  test('run as the device user, who holds every role', async () => {
    expect(await run({})).toEqual({
      result: { kind: 'user', id: owner, isOwner: true, roles: ['gardener', 'guide'] },
      sessionRenamed: null,
    });
  });

  // `water` returns while its updates are still pending, because `forEach` ignores the promises of
  // its callbacks. Its query takes 20 of the 2500 rows, so a count of exactly 20 right afterwards
  // shows that the run ended only when the last update was done.
  test('have made all their changes when they end, in a large collection, too', async () => {
    const call = async (name: string, params: object) => {
      const request = { operation: `platform.db.${name}`, params: { collection: 'beds', ...params } };
      const { result, resultJson } = await run(request);
      // A reply carries its value either in `result` or as JSON bytes in `resultJson`, in which
      // case `result` is null.
      return resultJson ? JSON.parse(new TextDecoder().decode(resultJson)) : result;
    };
    await call('insert', { rows: Array.from({ length: 2500 }, (_, n) => ({ n })) });
    await run({ operation: 'water' });
    expect(await call('aggregate', { op: 'count', where: { isWet: true } })).toEqual({ value: 20 });
  });

  test('get their long parameters, wherever they run', async () => {
    const long = (params: object) => new TextEncoder().encode(JSON.stringify(params));
    // Two million characters, enough to make each call below carry its data in `longParams`.
    const name = 'x'.repeat(2_000_000);
    const params = { collection: 'plants' };
    const clear = { operation: 'platform.db.delete', params: { ...params, where: {} } };
    // Removes the rows of earlier tests, as the counts below are absolute.
    await run(clear);
    await run({ operation: 'plant', longParams: long({ name }) });
    const rows = [{ name }, { name }];
    // Both parts name a collection. The count of 3 in `plants`, one row from `plant` and two from
    // here, shows that the short parameters win over the long ones.
    await run({ operation: 'platform.db.insert', params, longParams: long({ rows, collection: 'other' }) });
    const count = { operation: 'platform.db.aggregate', params: { ...params, op: 'count' } };
    // Matches the same three rows by their long name, so the filter, too, must have arrived whole.
    const where = { ...count, longParams: long({ where: { name } }) };
    for (const call of [count, where]) {
      const { resultJson } = await run(call);
      expect(JSON.parse(new TextDecoder().decode(resultJson))).toEqual({ value: 3 });
    }
    // Leaves no rows with huge names to the tests that list all plants.
    await run(clear);
  });

  // The first two calls use a preview session and get the access they ask for. The last asks for
  // the same in a normal session and stays the owner, since otherwise a page could change its
  // access at will.
  test('honor previewAs only in preview sessions', async () => {
    const preview = await createSession(owner, 'garden', { kind: 'preview' });
    const seen = async (sessionId: string, view: Partial<RunOperationCall>) =>
      (await run({ sessionId, ...view })).result;
    expect(await seen(preview.id, { previewAs: 'guest' })).toEqual({
      kind: 'guest',
      id: null,
      isOwner: false,
      roles: [],
    });
    expect(await seen(preview.id, { previewAs: { roles: ['guide'] } })).toMatchObject({
      isOwner: false,
      roles: ['guide'],
    });
    expect(await seen(sessionId, { previewAs: 'guest' })).toMatchObject({ isOwner: true });
  });

  // The app `other` exists, but the session belongs to `garden`, which gives the same answer as a
  // session that doesn't exist. Messages are compared as substrings, so the validator's own
  // wording after `name: ` may vary. Rows without a `code` expect it to be undefined.
  test.each<{ call: Partial<RunOperationCall>; status: number; message: string; code?: string }>([
    { call: { appId: 'none' }, status: 404, message: 'App not found' },
    { call: { appId: 'other' }, status: 404, message: 'Session not found' },
    { call: { sessionId: 'none' }, status: 404, message: 'Session not found' },
    { call: { operation: 'dig' }, status: 404, message: "Operation 'dig' not found for app garden" },
    { call: { operation: 'plant', params: {} }, status: 400, message: 'Invalid params for plant: name: ' },
    { call: { operation: 'refuse' }, status: 422, message: 'Out of soil', code: 'no_soil' },
  ])('fail with a distinct status: $status $message', async ({ call, status, message, code }) => {
    await expect(run(call)).rejects.toMatchObject({
      name: 'RouteError',
      message: expect.stringContaining(message),
      status,
      code,
    });
  });

  test('are forwarded to the service if they are cloud-served', async () => {
    const generate = { operation: 'platform.ai.generate', params: { prompt: 'Roses' } };
    expect((await run(generate)).result).toEqual({ text: 'An answer to: Roses' });
    // A lost connection counts as an expected failure, hence 422 with a code that pages can test,
    // and not 500.
    service.answerWith('/api/run/operation', dropConnection);
    await expect(run(generate)).rejects.toMatchObject({
      message: expect.stringMatching(/^network error: /),
      status: 422,
      code: 'offline',
    });
    // Without a handler the usual answers return, which the agent tests need for their own
    // forwarded call.
    service.answerWith('/api/run/operation');
  });

  test('auto-name their session after a user action with parameters', async () => {
    // Stop the timeout after which naming goes on in the background.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const plant = { operation: 'plant', params: { name: 'Rose', topic: 'Spring roses' } };
    // Four calls, of which one names the session: the first doesn't come from the user, the second
    // lacks `topic`, the only field that the title hint reads, the third names it, and the fourth
    // finds it already named.
    expect(await run({ ...plant, origin: 'mount' })).toMatchObject({ sessionRenamed: null });
    expect(await run({ ...plant, params: { name: 'Rose' }, origin: 'user' })).toMatchObject({ sessionRenamed: null });
    expect(await run({ ...plant, origin: 'user' })).toMatchObject({ sessionRenamed: 'topic: Spring roses' });
    expect(await run({ ...plant, origin: 'user' })).toMatchObject({ sessionRenamed: null });
    expect(await getSession(owner, 'garden', sessionId)).toMatchObject({ name: 'topic: Spring roses' });
  });

  // With no `state.title` the first call depends on the service, which drops the connection, so
  // the operation succeeds without a name. Once the state has a title, the expression alone gives
  // the name, though the service is still failing.
  test("the app's own title needs no service, not even right after one that gave none", async () => {
    service.answerWith('/api/rarezaz/name-session', dropConnection);
    onTestFinished(() => service.answerWith('/api/rarezaz/name-session'));
    const plant = { operation: 'plant', params: { name: 'Rose', topic: 'Spring roses' }, origin: 'user' } as const;
    expect(await run(plant)).toMatchObject({ sessionRenamed: null });
    await api.saveSessionState(sessionId, { title: 'My roses' });
    expect(await run(plant)).toMatchObject({ sessionRenamed: 'My roses' });
  });
});

describe('operations of an agent', () => {
  // The operation is on the turn's list unless a test passes `allowed` itself, so that the tests
  // below get past the list and reach the later checks.
  const call = (operation: string, more = {}) =>
    api.runAgentToolCall({ appId: 'garden', sessionId, agentName: 'guide', operation, allowed: [operation], ...more });

  // The result of `count` is compared with the queried rows and not with a fixed number, as it
  // depends on the tests that ran before. The last call is cloud-served, showing that agents may
  // use those that only read.
  test('read with the device user’s access, also in a preview', async () => {
    const preview = await createSession(owner, 'garden', { kind: 'preview' });
    expect(await call('whoAmI', { sessionId: preview.id })).toMatchObject({ isOwner: true });
    const rows = await call('platform.db.query', { params: { collection: 'plants' } });
    expect(await call('count')).toBe((rows as unknown[]).length);
    expect(await call('platform.ai.describeImage', { params: { fileId: 'x' } })).toEqual({ text: 'A picture.' });
  });

  const notReading = (name: string) =>
    `Operation '${name}' can't be called by an agent — only read-only operations can`;
  // All four are on the turn's list, so it is their effect that refuses them. They cover a custom
  // operation, a local platform one, a cloud-served one, and one that is refused although its name
  // says `read`.
  test.each([
    ['plant', notReading('plant')],
    ['platform.db.insert', notReading('platform.db.insert')],
    ['platform.ai.generate', notReading('platform.ai.generate')],
    ['platform.rarezaz.clipboard.read', notReading('platform.rarezaz.clipboard.read')],
  ])('are refused: %s', async (name, message) => {
    await expect(call(name)).rejects.toMatchObject({ message, status: 403, code: 'agent_tool_not_allowed' });
  });

  // A turn's list replaces that of the agent instead of adding to it, and an empty one forbids
  // everything. An explicit `undefined` overrides the default of `call`, so the agent's own list
  // applies. `constructor` is a key that plain objects inherit, not an agent of the spec.
  test.each([
    ['guide', undefined, ['count']],
    ['guide', ['whoAmI'], ['whoAmI']],
    ['guide', [], []],
    ['silent', undefined, []],
    ['constructor', undefined, []],
  ])('must be on the list of the agent %s, or on that of its turn: %j', async (agentName, allowed, expected) => {
    const names = ['count', 'whoAmI'];
    const calls = await Promise.allSettled(names.map(name => call(name, { agentName, allowed })));
    // Filtering the names keeps their order, so the result can be compared with the expected list
    // directly.
    expect(names.filter((_, at) => calls[at]?.status === 'fulfilled')).toEqual(expected);
  });

  // Both pass the list and the check of their declared effect, and fail at the insert inside. The
  // second shows that a `platform.` prefix doesn't get a custom operation treated as a built-in
  // one.
  test.each(['sneaky', 'platform.sneaky'])('stay read-only inside: %s', async name => {
    const before = await call('count');
    await expect(call(name)).rejects.toThrow('read-only operation cannot call side-effecting operation');
    expect(await call('count')).toBe(before);
  });
});

test('saving replaces the whole state and requires an existing session', async () => {
  await api.saveSessionState(sessionId, { a: 1 });
  await api.saveSessionState(sessionId, { b: 2 });
  expect(await getSessionState(owner, sessionId)).toEqual({ b: 2 });
  // `ü` takes two bytes in UTF-8, so these 5,000,000 characters make just over 10,000,000 bytes,
  // above the 8,000,000 from which a state is written by an app task.
  const long = { text: 'ü'.repeat(5_000_000) };
  const saved = [new TextEncoder().encode(JSON.stringify({ b: 3 })), { b: 4 }, Buffer.from(JSON.stringify(long))];
  // The saves overlap, and the last one started is the slowest, yet it must win: states are stored
  // in the order of the calls, not in that of finishing.
  await Promise.all(saved.map(state => api.saveSessionState(sessionId, state)));
  expect(await getSessionState(owner, sessionId)).toEqual(long);
  await expect(api.saveSessionState('none', {})).rejects.toMatchObject({ message: 'Session not found', status: 404 });

  // SQLite never lowers the limit below the present size, and first uses what is free.
  runtime.local.db.sqlite.exec('VACUUM');
  const limitPages = (count: number) => runtime.local.db.sqlite.exec(`PRAGMA max_page_count = ${count}`);
  // SQLite raises this to the present size, so the next write that needs a new page fails as on a
  // full disk.
  limitPages(1);
  onTestFinished(() => limitPages(1e9));
  const save = api.saveSessionState(sessionId, { text: 'x'.repeat(100_000) });
  await expect(save).rejects.toMatchObject({ status: 422, code: 'disk_full' });
});

test('uploads are stored until the storage cap is reached', async () => {
  const upload = { appId: 'garden', name: 'a/b.txt', mimeType: null, bytes: new Uint8Array(3) };
  expect(await api.uploadFile(upload)).toEqual({ id: expect.any(String), name: 'a/b.txt', size: 3, mimeType: null });
  // These 52,428,800 bytes come on top of the 3 that are already stored and are refused before
  // anything is saved.
  await expect(api.uploadFile({ ...upload, bytes: new Uint8Array(50 * 1024 * 1024) })).rejects.toMatchObject({
    status: 402,
    code: 'storage_cap_exceeded',
  });
});

test('merges local and remote turn outcomes, newest first', async () => {
  const log = { tenantId: owner, appId: 'garden', sessionId, kind: 'agent.invocation' } as const;
  const payload = { invokeId: 'here', agentName: 'guide', structured: true, output: { a: 1 } };
  await writeSessionLog({ ...log, payload });
  await writeSessionLog({ ...log, status: 'error', payload: { code: 'stopped', errorClass: 'expected', output: 'x' } });
  await writeSessionLog({ ...log, kind: 'operation.call', payload: {} });
  // These have the times 0 to 28. With `late`, a minute ahead, there are 30 remote outcomes and
  // two local ones, 32 in all, of which the two oldest are cut.
  const cloudOnes = Array.from({ length: 29 }, (_, at) => ({ invokeId: `${at}`, status: 'ok', at }) as const);
  service.outcomes.set(sessionId, [...cloudOnes, { invokeId: 'late', status: 'ok', at: Date.now() + 60_000 }]);

  const outcomes = await api.fetchInvokeOutcomes(sessionId);
  expect(outcomes).toHaveLength(30);
  expect(outcomes[0]).toMatchObject({ invokeId: 'late' });
  const at = expect.any(Number);
  const here = [
    { invokeId: 'here', agentName: 'guide', status: 'ok', output: { a: 1 }, at },
    { invokeId: null, agentName: null, status: 'error', errorCode: 'stopped', at },
  ];
  // Both logs may be written in the same millisecond, so their order is left open. The failed one
  // must come without its `output`.
  expect(outcomes.slice(1, 3)).toEqual(expect.arrayContaining(here));
  expect(outcomes[3]).toMatchObject({ invokeId: '28' });

  // With local outcomes at hand a failing service is tolerated; the new session below has none, so
  // there the error must come through.
  service.answerWith('/api/agent/outcome', () => new Response(null, { status: 500 }));
  expect(await api.fetchInvokeOutcomes(sessionId)).toHaveLength(2);
  const { id: another } = await createSession(owner, 'garden', { userId: owner });
  await expect(api.fetchInvokeOutcomes(another)).rejects.toThrow('500');
  service.answerWith('/api/agent/outcome');
});
