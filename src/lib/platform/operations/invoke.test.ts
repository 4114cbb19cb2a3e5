import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { apps, sessions } from '#infra/db/schema.ts';
import { listSessionLogs } from '#modules/apps/logs/session-logs.ts';
import { addApp, addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { EMPTY_ACCESS_POLICY } from '../dsl/access/access.ts';
import { AppSpecSchema } from '../dsl/document/app-spec.ts';
import { buildParamsSchema, loadAppOperations } from './app-operations.ts';
import { invokeOperation, resolveOperationForApp } from './invoke.ts';
import type { OpExecRequest } from './op-exec.ts';
import { installRarezazHost, type RarezazHost } from './platform/rarezaz/rarezaz-host.ts';

const own = (more: object = {}) => ({ description: 'Adds.', body: 'async () => 1', ...more });
const operations = {
  add: own({ paramsSchema: { n: 'number', note: 'string?' }, effect: 'read' }),
  off: own({ enabled: false }),
  broken: own({ body: 'async () => fetch()' }),
  'platform.db.query': own(),
};

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada'), { spec: appSpec({ operations }) });
  await db.insert(sessions).values({ id: 's', appId: 'app', ownerId: 'ada', createdAt: new Date(0) });
});
afterEach(() => {
  vi.restoreAllMocks();
  installRarezazHost(null);
  data.close();
});

const context = { tenantId: 'ada', appId: 'app' };
const logged = async () => (await listSessionLogs('ada', 's')).map(row => row.payload);

test('a name resolves to a built-in operation, or else to a valid one of the app', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // The operations of a document load once, and other tests may have loaded those of "app".
  const meta = { id: 'fresh', name: 'Fresh' };
  await addApp('fresh', 'ada', { spec: appSpec({ meta, operations }) });
  const context = { tenantId: 'ada', appId: 'fresh' };
  expect(await invokeOperation('platform.db.query', { collection: 'none' }, context)).toEqual([]);
  expect(await resolveOperationForApp('ada', 'fresh', 'add')).toMatchObject({ name: 'add', effect: 'read' });
  for (const name of ['off', 'broken', 'never', 'toString']) {
    await expect(invokeOperation(name, {}, context)).rejects.toThrow(`Operation '${name}' not found for app fresh`);
  }
  await expect(invokeOperation('add', {}, { ...context, appId: 'gone' })).rejects.toThrow('not found for app gone');
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/^\[kivo\] app operation 'broken' failed to load: .*'fetch'/)],
  ]);
});

test('operation definitions are cached per document and rebuilt after an edit', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const records = await loadAppOperations('ada', 'app');
  expect(await loadAppOperations('ada', 'app', { sessionId: 's' })).toBe(records);
  await db
    .update(apps)
    .set({ spec: appSpec({ operations: { edited: own() } }) })
    .where(eq(apps.id, 'app'));
  expect((await loadAppOperations('ada', 'app')).map(({ name }) => name)).toEqual(['edited']);
});

test("an app's own operation goes to the control plane, without the caller's elevation", async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const requests: OpExecRequest[] = [];
  const controlPlane = { execOp: async (request: OpExecRequest) => requests.push(request) };
  const access = { policy: EMPTY_ACCESS_POLICY, roles: [], isOwner: true, signedIn: true };
  const caller = { ...context, access: { ...access, elevated: true }, scheduled: true, controlPlane };
  const specOverride = AppSpecSchema.parse(appSpec({ operations: { add: own({ paramsSchema: { n: 'number' } }) } }));
  expect(await invokeOperation('add', { n: 1, stray: 2 }, { ...caller, specOverride })).toBe(1);
  expect(requests).toEqual([
    { tenantId: 'ada', appId: 'app', operationName: 'add', params: { n: 1 }, ctx: { scheduled: true, access } },
  ]);
  expect(log).toHaveBeenCalledExactlyOnceWith('[ulvo] custom_op {"op":"add","appId":"app"}');
});

test('a call in a session is logged with its parameters and outcome', async () => {
  const inSession = { ...context, sessionId: 's' };
  await invokeOperation('platform.db.insert', { collection: 'notes', rows: [{ a: 1 }] }, inSession);
  await expect(invokeOperation('never', { n: 1 }, inSession)).rejects.toThrow();
  await expect(invokeOperation('platform.db.insert', {}, inSession)).rejects.toThrow();
  expect(await logged()).toEqual([
    expect.objectContaining({
      operation: 'platform.db.insert',
      params: {},
      errorClass: 'expected',
      code: 'invalid_params',
    }),
    {
      operation: 'never',
      params: { n: 1 },
      error: "Operation 'never' not found for app app",
      errorClass: 'platform',
    },
    {
      operation: 'platform.db.insert',
      params: { collection: 'notes', rows: [{ a: 1 }] },
      resultPreview: { inserted: 1, ids: [expect.any(String)] },
    },
  ]);
});

test('the text of the clipboard is never logged', async () => {
  let clipboard = '';
  const host: Pick<RarezazHost, 'readClipboardText' | 'writeClipboardText'> = {
    readClipboardText: async () => clipboard,
    writeClipboardText: async text => {
      clipboard = text;
    },
  };
  installRarezazHost(host as RarezazHost);
  const meta = { id: 'app', name: 'App', target: 'rarezaz', rarezaz: { permissions: { clipboard: true } } };
  const specOverride = AppSpecSchema.parse(appSpec({ meta }));
  const inSession = { ...context, sessionId: 's', specOverride };
  await invokeOperation('platform.rarezaz.clipboard.write', { text: 'hunter2' }, inSession);
  expect(await invokeOperation('platform.rarezaz.clipboard.read', {}, inSession)).toEqual({ text: 'hunter2' });
  await expect(invokeOperation('platform.rarezaz.clipboard.write', { txt: 'hunter2' }, inSession)).rejects.toThrow();
  expect(JSON.stringify(await logged())).not.toContain('hunter2');
  expect(await logged()).toContainEqual({
    operation: 'platform.rarezaz.clipboard.read',
    params: {},
    resultPreview: { text: { length: 7 } },
  });
});

test('type names build the parameter schema', () => {
  const accepts = (word: string, value?: unknown) => buildParamsSchema({ a: word }).safeParse({ a: value }).success;
  expect(accepts('string', 'x') && accepts('date', 'x') && accepts('number', 1) && accepts('boolean', false)).toBe(
    true,
  );
  expect(accepts('array', [1]) && accepts('object', { a: 1 }) && accepts('any') && accepts('String', 1)).toBe(true);
  expect(accepts('string') || accepts('number', '1') || accepts('array', {}) || accepts('object', [])).toBe(false);
  expect(accepts('number?') && accepts('?', 'x') && !accepts('number?', 'x')).toBe(true);
  const schema = buildParamsSchema({ q: 'string', limit: 'number?', more: 'any' });
  expect(schema.parse({ q: 'x', stray: 1 })).toEqual({ q: 'x' });
  expect(schema.safeParse({ limit: 1 }).success).toBe(false);
});
