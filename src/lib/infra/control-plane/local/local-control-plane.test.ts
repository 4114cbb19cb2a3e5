/*
 * Drives `LocalControlPlane` from the outside, mostly through `exec`, against platform data that
 * is opened afresh for each test. The shared `operations` become the spec of the app `app`, while
 * the shared `rules` reach a run only through the access context that `contextOf` builds.
 * `failure` reduces a rejection to its class, message and code, so that one comparison covers all
 * three. Tests about time replace the executor with a fake and move fake timers forward. Tests
 * about the service replace the cloud hooks with mocks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { apps, appVersions, sessions } from '#infra/db/schema.ts';
import { classifyError } from '#infra/errors.ts';
import type { SessionNamingRequest } from '#modules/apps/sessions/naming/types.ts';
import { accessContextFor, compileAccessPolicy } from '#platform/dsl/access/access.ts';
import type { AppAccess } from '#platform/dsl/document/access-schema.ts';
import { invokeOperation } from '#platform/operations/invoke.ts';
import type { OpExecRequest } from '#platform/operations/op-exec.ts';
import { showOneDialog } from '#platform/operations/platform/rarezaz/file-dialogs.ts';
import { addApp, addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { LocalControlPlane, type LocalControlPlaneOptions } from './local-control-plane.ts';
import { opExecBudgetMs } from './op-execution.ts';
import type { OpExecutor, OpRunRequest } from './op-executor.ts';

/**
 * `more` is spread last, so it can add fields such as `effect` or replace the defaults.
 */
const op = (body: string, more: object = {}) => ({ description: '', body, ...more });
/**
 * Builds the source of a body that only forwards to another operation. `params` is source text
 * too: the default passes an empty object, and the text 'params' passes on the body's own input.
 */
const call = (name: string, params = '{}') => `async (params, ctx) => ctx.operations['${name}'](${params})`;

/**
 * An entry without an `effect` counts as a write, which is why `echo` is refused in a read-only
 * run. `callsWrite` and `inserts` declare 'read' but call something that writes, so they get past
 * the first check and must be stopped at the nested call.
 */
const operations = {
  echo: op('async params => params'),
  read: op('async (params, ctx) => ctx.viewer', { effect: 'read' }),
  off: op('async () => 1', { enabled: false }),
  empty: op('  '),
  fetches: op('async () => fetch("x")', { effect: 'read' }),
  ownerOnly: op('async (params, ctx) => ctx.db.query({ collection: "secrets" })'),
  callsOwnerOnly: op(call('ownerOnly')),
  elevated: op(call('ownerOnly')),
  callsWrite: op(call('echo'), { effect: 'read' }),
  inserts: op(call('platform.db.insert', '{ collection: "a", rows: [{}] }'), { effect: 'read' }),
  counts: op(call('platform.db.query', '{ collection: "a" }'), { effect: 'read' }),
  generates: op(call('platform.ai.generate'), { effect: 'read' }),
  locates: op(call('platform.geo.geocode', '{ query: "x" }'), { effect: 'read' }),
  stores: op(call('platform.db.insert', 'params')),
  requests: op(call('platform.http.request', 'params')),
  totals: op(call('platform.db.aggregate', 'params')),
  unknown: op(call('platform.none')),
  throws: op('async () => { throw Object.assign(new Error("own"), { code: "mine" }); }'),
  refuses: op('async () => { throw Object.assign(new Error("yours"), { [Symbol.for("kivo.expectedError")]: true }); }'),
  typed: op('async params => params', {
    outputSchema: { type: 'object', required: ['n'], properties: { n: { type: 'integer' }, note: { type: 'string' } } },
  }),
};
/**
 * `callsOwnerOnly` has no rule here, while `elevated` has `runAs: 'app'`. Their bodies are
 * identical, so a difference between their results comes from that rule alone.
 */
const rules: AppAccess = {
  roles: [{ id: 'staff', label: 'Staff' }],
  collections: { secrets: { read: 'owner' } },
  operations: { ownerOnly: { callers: 'owner' }, elevated: { runAs: 'app' }, read: { callers: 'everyone' } },
};

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  // The stored spec is given the operations but not `rules`.
  await addApp('app', await addUser('ada'), { spec: appSpec({ operations }) });
});
afterEach(() => {
  vi.restoreAllMocks();
  data.close();
});

const policy = compileAccessPolicy({ access: rules });
/**
 * `userId` deliberately differs from the viewer's id, so a result that contained 'forged' would
 * show that the claimed id was used. Only `ada` is the owner, but everyone holds the `staff` role.
 */
const contextOf = (id: string): OpExecRequest['ctx'] => ({
  userId: 'forged',
  viewer: { kind: 'user', id },
  access: accessContextFor(policy, { isOwner: id === 'ada', signedIn: true, memberRoles: ['staff'] }),
});

/**
 * Creates a new control plane for each call. `cloud` and `executor` go to its constructor, and the
 * remaining fields override the default request. A given `ctx` replaces the default one as a
 * whole, including its access context.
 */
function exec(operationName: string, more: Partial<OpExecRequest> & LocalControlPlaneOptions = {}) {
  const { cloud, executor, ...request } = more;
  const controlPlane = new LocalControlPlane({ cloud, executor });
  return controlPlane.execOp({
    tenantId: 'ada',
    appId: 'app',
    operationName,
    params: {},
    ctx: contextOf('ada'),
    ...request,
  });
}

/**
 * Settles only when its signal aborts, and then with a failure envelope instead of a rejection. A
 * run with it therefore lasts until the time limit ends it.
 */
const endless: OpExecutor = {
  run: ({ signal }) =>
    new Promise(resolve => signal?.addEventListener('abort', () => resolve({ ok: false, error: 'aborted' }))),
};

/** The class, message and code of a rejection. */
async function failure(run: Promise<unknown>): Promise<unknown[]> {
  // A run that succeeds is mapped to an error of its own, so an unexpected success fails the
  // comparison instead of passing unnoticed.
  const error = await run.then(
    () => new Error('It did not fail.'),
    reason => reason,
  );
  return [classifyError(error), error.message, error.code];
}

test('a missing, disabled or invalid operation fails with an app error', async () => {
  // `toString` and `__proto__` can be reached on any ordinary object through its prototype, so a
  // lookup that didn't check for own properties would find something under these names.
  for (const name of ['off', 'none', 'toString', '__proto__']) {
    expect(await failure(exec(name))).toEqual(['app', `operation '${name}' not in app spec (or disabled)`, undefined]);
  }
  expect(await failure(exec('echo', { appId: 'gone' }))).toEqual(['app', 'app gone not found', undefined]);
  expect(await failure(exec('empty'))).toEqual(['app', "op 'empty' has no body", undefined]);
  expect((await failure(exec('fetches')))[1]).toMatch(/^op body failed validation: .*'fetch'/);
});

test("the callers rule is enforced, and nested calls inherit the caller's rights", async () => {
  const asGuest = { ctx: contextOf('bob') };
  expect(await failure(exec('ownerOnly', asGuest))).toEqual([
    'expected',
    "operation 'ownerOnly' can only be called by the app author",
    'operation_access_denied',
  ]);
  // A nested call skips the callers rule, but still has no read access.
  const insert = { collection: 'secrets', rows: [{ a: 1 }] };
  // Stored with the owner's access. This is the one row that `elevated` finds below.
  await invokeOperation('platform.db.insert', insert, {
    tenantId: 'ada',
    appId: 'app',
    access: contextOf('ada').access,
  });
  // `bob` gets past the callers rule of `ownerOnly` because the call is nested, but the query on
  // `secrets` inside it still runs with his access and is refused.
  expect((await failure(exec('callsOwnerOnly', asGuest)))[0]).toBe('expected');
  expect(await exec('elevated', asGuest)).toHaveLength(1);
  // An `elevated` flag that the caller puts into its own access context must not have the effect
  // of `runAs: 'app'`.
  const forged = {
    ...contextOf('bob'),
    access: { ...contextOf('bob').access, elevated: true },
  } as OpExecRequest['ctx'];
  expect((await failure(exec('callsOwnerOnly', { ctx: forged })))[0]).toBe('expected');
});

test('an operation and its rules come from the version that the caller runs', async () => {
  // `resets` exists in both versions and calls `reset`, which only the draft defines. This shows
  // which version a nested call is looked up in.
  const version = (text: string, callers: 'everyone' | 'owner', more: object = {}) =>
    appSpec({
      operations: { show: op(`async () => "${text}"`), resets: op(call('reset')), ...more },
      access: { operations: { show: { callers }, reset: { callers } } },
    });
  const row = { id: 'v', ownerId: 'ada', appId: 'app', versionNumber: 1, source: 'initial' } as const;
  await db.insert(appVersions).values({ ...row, spec: version('published', 'everyone'), createdAt: new Date(0) });
  const draft = version('draft', 'owner', { reset: op('async () => "reset"') });
  // The app's own `spec` holds the draft, and `publishedVersionId` points to the other version.
  await db.update(apps).set({ publishedVersionId: 'v', spec: draft });
  await db.insert(sessions).values({ id: 's', kind: 'preview', appId: 'app', ownerId: 'ada', createdAt: new Date(0) });

  // These contexts carry no `access`, so the rules have to come from the version that is chosen
  // for the viewer.
  const [ada, bob] = [{ viewer: { kind: 'user', id: 'ada' } }, { viewer: { kind: 'user', id: 'bob' } }] as const;
  const missing = ['app', "operation 'reset' not in app spec (or disabled)", undefined];
  expect(await exec('show', { ctx: bob })).toBe('published');
  expect(await failure(exec('reset', { ctx: bob }))).toEqual(missing);
  // The nested call must not fall back to the draft: `resets` is found in the published version,
  // but `reset` isn't.
  expect(await failure(exec('resets', { ctx: bob }))).toEqual(missing);
  expect(await exec('show', { ctx: ada })).toBe('draft');
  expect(await exec('resets', { ctx: ada })).toBe('reset');
  // A scheduled run has no viewer and gets the draft.
  expect(await exec('reset', { ctx: { scheduled: true } })).toBe('reset');
  // The guest's preview session selects the draft, whose `owner` rule refuses the call. With the
  // published version, the same call would have returned 'published'.
  const preview = { viewer: { kind: 'guest', id: 's' }, sessionId: 's' } as const;
  expect((await failure(exec('show', { ctx: preview })))[2]).toBe('operation_access_denied');
});

test('a body sees its viewer, not the ids that a caller claims', async () => {
  expect(await exec('read', { ctx: contextOf('bob') })).toEqual({
    kind: 'user',
    id: 'bob',
    isOwner: false,
    roles: ['staff'],
  });
  const guest = { viewer: { kind: 'guest', id: 'g' } } as const;
  // A guest's id is hidden from the body, and a context without a viewer gives `null` instead of
  // an empty viewer.
  expect(await exec('read', { ctx: guest })).toEqual({ kind: 'guest', id: null, isOwner: false, roles: [] });
  expect(await exec('read', { ctx: {} })).toBeNull();
});

test("an agent's run is read-only, including its nested calls", async () => {
  const readOnly = true;
  expect((await failure(exec('echo', { readOnly })))[1]).toBe(
    "operation 'echo' is effect='write' and cannot be called from an inner agent",
  );
  expect(await exec('counts', { readOnly })).toEqual([]);
  // `callsWrite` itself is allowed as a read, so this refusal comes from the nested call, which
  // has to inherit `readOnly`.
  expect((await failure(exec('callsWrite', { readOnly })))[1]).toMatch(/^operation 'echo' is effect='write'/);
  const refusal = (method: string) => [
    'app',
    `read-only operation cannot call side-effecting operation '${method}'`,
    undefined,
  ];
  expect(await failure(exec('inserts', { readOnly }))).toEqual(refusal('platform.db.insert'));
  const cloud = { dispatchPlatformOp: vi.fn(async () => ({ ok: true, value: 'served' }) as const) };
  // The hook is present, so this refusal is due to the read-only run and not to a missing
  // connection. Geocoding, in contrast, is served in the same run.
  expect(await failure(exec('generates', { readOnly, cloud }))).toEqual(refusal('platform.ai.generate'));
  expect(await exec('locates', { readOnly, cloud })).toBe('served');
  // Without a hook, geocoding is refused in a read-only run with the same message as a write.
  expect(await failure(exec('locates', { readOnly }))).toEqual(refusal('platform.geo.geocode'));
});

test('errors keep their class through a body, and internal errors are sanitized', async () => {
  expect(await failure(exec('throws'))).toEqual(['app', 'own', 'mine']);
  expect(await failure(exec('refuses'))).toEqual(['expected', 'yours', undefined]);
  expect(await failure(exec('unknown'))).toEqual(['app', "unknown platform operation 'platform.none'", undefined]);
  // `code` and `expected` have to survive the way from the service's envelope through the body to
  // the caller.
  const offline = { ok: false, error: 'network error', code: 'offline', expected: true } as const;
  expect(await failure(exec('generates', { cloud: { dispatchPlatformOp: async () => offline } }))).toEqual([
    'expected',
    'network error',
    'offline',
  ]);
  expect(await failure(exec('generates'))).toEqual([
    'expected',
    "'platform.ai.generate' is not available on this desktop host (no cloud connection)",
    'unsupported_on_rarezaz',
  ]);
  // Keeps the expected log entry out of the test output and records it for the check below.
  const log = vi.spyOn(console, 'error').mockReturnValue();
  // A rejecting hook is an internal error. Its text must not reach the caller, who gets only a
  // reference, while the log receives the error itself.
  const cloud = { dispatchPlatformOp: () => Promise.reject(new Error('password=1')) };
  const [kind, message] = await failure(exec('generates', { cloud }));
  expect([kind, message]).toEqual([
    'app',
    expect.stringMatching(/^An internal error occurred\. \(ref: [0-9a-f]{8}\)$/),
  ]);
  expect(log.mock.calls[0]).toEqual([
    expect.stringMatching(/^\[local-op-facade\] error [0-9a-f]{8}:$/),
    expect.any(Error),
  ]);
});

test.for([
  ['requests', { url: 'http://example.org' }, 'platform.http.request only supports https URLs'],
  ['requests', { url: 'example.org/feed' }, 'platform.http.request url must be an absolute URL'],
  [
    'requests',
    { url: 'https://example.org', headers: { Authorization: 'Bearer x' } },
    "plain header 'Authorization' is not allowed; use secretHeaders with a secretRef",
  ],
  ['totals', { collection: 'a', op: 'sum' }, "aggregate 'sum' requires a field"],
] as const)('a body learns why %s refuses %j', async ([name, params, reason]) => {
  await invokeOperation('platform.db.insert', { collection: 'a', rows: [{}] }, { tenantId: 'ada', appId: 'app' });
  // The class has to be 'expected' and the reason has to arrive word for word, so the author of a
  // body can see what to correct. The code only has to be a string.
  expect(await failure(exec(name, { params }))).toEqual(['expected', reason, expect.any(String)]);
});

test('an insert on a full disk says so, in a direct call and through a body', async () => {
  // The row is large, 100,000 characters, so a second one can't fit into space that is already
  // allocated.
  const params = { collection: 'notes', rows: [{ text: 'x'.repeat(1e5) }] };
  const insert = () => invokeOperation('platform.db.insert', params, { tenantId: 'ada', appId: 'app' });
  // Has to succeed before the size is capped, so that the later failures come from the cap alone.
  await insert();
  // Can't go below the current size, so this leaves no room to grow.
  data.sqlite.exec('PRAGMA max_page_count = 1');
  const full = ['expected', expect.stringMatching(/^The disk is full/), 'disk_full'];
  expect(await failure(insert())).toEqual(full);
  expect(await failure(exec('stores', { params }))).toEqual(full);
});

test('a result is validated against the output schema', async () => {
  // The check is lenient in two ways: 1.5 passes as an `integer`, and the undeclared property
  // `more` stays in the result.
  expect(await exec('typed', { params: { n: 1.5, more: 1 } })).toEqual({ n: 1.5, more: 1 });
  expect((await failure(exec('typed')))[1]).toBe("op 'typed' output failed schema (n: is required)");
  // `note` is optional, but `null` doesn't count as absent.
  expect((await failure(exec('typed', { params: { n: 1, note: null } })))[1]).toBe(
    "op 'typed' output failed schema (note: expected string)",
  );
  expect((await failure(exec('typed', { params: [] })))[1]).toBe(
    "op 'typed' output failed schema (<root>: expected object)",
  );
});

test('a run and its late calls time out, and scheduled runs get a longer timeout', async () => {
  expect([opExecBudgetMs({ ctx: {} }), opExecBudgetMs({ ctx: { scheduled: true } })]).toEqual([120_000, 240_000]);
  vi.useFakeTimers();
  const run = failure(exec('echo', { executor: endless }));
  // A timer that fires a fraction of a millisecond early is followed by one of a second.
  await vi.advanceTimersByTimeAsync(121_000);
  expect(await run).toEqual(['app', "operation 'echo' timed out", undefined]);
  // A finished run must leave no timer behind.
  expect(vi.getTimerCount()).toBe(0);

  // Returns at once, but reports a late call that never settles. The run succeeds, and its signal
  // must still abort when the budget is used up.
  const late = vi.fn(async ({ onLateCalls }: OpRunRequest) => {
    onLateCalls?.(new Promise(() => {}));
    return { ok: true } as const;
  });
  await exec('echo', { executor: { run: late } });
  // The late call shares the run's budget of 120,000 ms: at 119,000 ms the signal is still open,
  // and at 121,000 ms it has aborted.
  await vi.advanceTimersByTimeAsync(119_000);
  expect(late.mock.lastCall?.[0].signal?.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(2000);
  expect(late.mock.lastCall?.[0].signal?.aborted).toBe(true);
  vi.useRealTimers();
});

test('the time that the user spends in a dialog does not count', async () => {
  vi.useFakeTimers();
  const ended = vi.fn();
  void failure(exec('echo', { executor: endless })).then(ended);
  await vi.advanceTimersByTimeAsync(100_000);
  const { promise, resolve } = Promise.withResolvers<string[]>();
  // The dialog is opened under the same app id as the run, because dialog time is looked up by
  // app.
  const dialog = showOneDialog('app', () => promise);
  await vi.advanceTimersByTimeAsync(300_000);
  resolve(['/a']);
  expect(await dialog).toEqual(['/a']);
  // 100,000 ms before the dialog and 19,000 ms after it make 119,000 ms, just below the budget of
  // 120,000 ms. The 300,000 ms in between don't count. Another 2,000 ms exceed the budget.
  await vi.advanceTimersByTimeAsync(19_000);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(ended).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('direct calls only reach cloud-served operations', async () => {
  const scope = { tenantId: 'ada', appId: 'app', sessionId: 's', userId: 'ada' };
  const dispatchPlatformOp = vi.fn(async () => ({ ok: true, value: 1 }) as const);
  const controlPlane = new LocalControlPlane({ cloud: { dispatchPlatformOp } });
  expect(await controlPlane.dispatchCloudServedOp('platform.notify.owner', { a: 1 }, scope)).toEqual({
    ok: true,
    value: 1,
  });
  // Matches the scope loosely, so the hook may receive more fields than the caller gave.
  expect(dispatchPlatformOp).toHaveBeenCalledExactlyOnceWith(
    'platform.notify.owner',
    { a: 1 },
    expect.objectContaining(scope),
  );
  // An operation outside the cloud-served set rejects the promise and isn't reported as an
  // envelope.
  await expect(controlPlane.dispatchCloudServedOp('platform.db.query', {}, scope)).rejects.toThrow(
    "dispatchCloudServedOp: 'platform.db.query' is not a cloud-served platform op",
  );
});

test('agent turns are refused immediately and never reported as live', async () => {
  const controlPlane = new LocalControlPlane();
  expect(await failure(controlPlane.startUlvoRun({}))).toEqual([
    'expected',
    'startUlvoRun is not available on the desktop host (runs in the cloud)',
    'unsupported_on_rarezaz',
  ]);
  // Wrapped in a function because a stream method throws during the call itself, before there is a
  // promise to inspect.
  expect(() => controlPlane.subscribeBuilderTurn('ada', 'app', 's', 0)).toThrow(
    /^subscribeBuilderTurn is not available/,
  );
  // The calls from here on have an answer for the desktop, so they resolve instead of being
  // refused.
  expect(await controlPlane.builderTurnIsLive('ada', 'app', 's')).toBe(false);
  expect(await controlPlane.agentInvokeStatus('ada', 'app', 's')).toEqual([]);
  expect(await controlPlane.respondToUlvoRun('ada', 'app', {})).toEqual({ delivered: false, reason: 'no_turn' });
  expect(await controlPlane.getBuildStatus('ada', 'app')).toEqual({ state: 'ready', driver: 'local' });
  expect(await controlPlane.stopAllAgents()).toBeUndefined();
});

test('sessions are named by the service, if the hook is there', async () => {
  await db.insert(sessions).values({ id: 's', appId: 'app', ownerId: 'ada', createdAt: new Date(0) });
  const nameSessionText = vi.fn(async () => ({ outcome: 'named', name: 'Trip plan' }) as const);
  const request: SessionNamingRequest = {
    tenantId: 'ada',
    appId: 'app',
    sessionId: 's',
    owner: { kind: 'user', id: 'ada' },
    sponsored: false,
    viewer: null,
    planCode: null,
    titleHint: { from: ['to'] },
    context: { kind: 'fields', fields: { to: 'Rome' } },
  };
  // Without the hook, naming is skipped and the result is a `null` name, not an error.
  expect(await new LocalControlPlane().nameSession(request)).toEqual({ name: null });
  expect(await new LocalControlPlane({ cloud: { nameSessionText } }).nameSession(request)).toEqual({
    name: 'Trip plan',
  });
  // The fields are flattened to 'name: value' text. The request has no locale, so the hook gets
  // `null`.
  expect(nameSessionText).toHaveBeenCalledExactlyOnceWith({ appId: 'app', contextText: 'to: Rome', locale: null });
});
