import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getRarezazBridge, invokeHost, toTransportError } from '#rarezaz/shared/invoke-host.ts';
import { cloudFetch } from './cloud-fetch.ts';

const invoke = vi.fn();
const network = vi.fn<typeof fetch>();
const shimmed = cloudFetch(network);
const reply = {
  status: 200,
  statusText: 'OK',
  headers: [['content-type', 'text/plain']],
  body: new Uint8Array([104, 105]),
};

beforeEach(() => {
  vi.stubGlobal('window', { kivoRarezaz: { invoke } });
  invoke.mockReset().mockResolvedValue(reply);
  network.mockReset().mockResolvedValue(new Response());
});
afterEach(() => vi.unstubAllGlobals());

test('proxies /api/ requests through the host and leaves other URLs alone', async () => {
  const response = await shimmed('/api/apps/x/members?page=2', {
    method: 'post',
    body: '{"a":1}',
    headers: { Accept: '*/*' },
  });
  expect([response.ok, await response.text(), response.headers.get('content-type')]).toEqual([
    true,
    'hi',
    'text/plain',
  ]);
  expect(invoke).toHaveBeenCalledExactlyOnceWith('cloud.request', {
    method: 'POST',
    path: '/api/apps/x/members?page=2',
    headers: expect.arrayContaining([['accept', '*/*']]),
    body: new TextEncoder().encode('{"a":1}'),
  });
  await shimmed('/api/x', { method: 'POST', body: '' });
  expect(invoke).toHaveBeenLastCalledWith('cloud.request', expect.objectContaining({ body: null }));

  for (const target of ['/assets/x.js', 'https://example.org/api/x', new URL('https://kivo.invalid/api/x')]) {
    await shimmed(target);
    expect(network).toHaveBeenLastCalledWith(target, undefined);
  }
});

test('HTTP errors resolve as responses; host errors reject like a network failure', async () => {
  invoke.mockResolvedValue({ ...reply, status: 404 });
  expect(await shimmed('/api/x')).toMatchObject({ ok: false, status: 404 });
  invoke.mockResolvedValue({ ...reply, status: 204 });
  expect(await shimmed('/api/x')).toMatchObject({ status: 204, body: null });
  invoke.mockRejectedValue(new Error('not available in Kivo Rarezaz: GET /api/x'));
  await expect(shimmed('/api/x')).rejects.toThrow(
    new TypeError('Failed to fetch: not available in Kivo Rarezaz: GET /api/x'),
  );
});

test('aborting rejects a pending request, and an already aborted signal sends nothing', async () => {
  const abort = new AbortController();
  invoke.mockReturnValue(new Promise(() => {}));
  const waiting = shimmed('/api/x', { signal: abort.signal });
  await vi.waitFor(() => expect(invoke).toHaveBeenCalledOnce());
  abort.abort();
  const aborted = { name: 'AbortError', message: 'The operation was aborted.' };
  await expect(waiting).rejects.toMatchObject(aborted);
  await expect(shimmed('/api/x', { signal: abort.signal })).rejects.toMatchObject(aborted);
  expect(invoke).toHaveBeenCalledOnce();
});

test('a failed host call keeps its message, with or without the error envelope', async () => {
  const ipc = { __kivoIpcError: true, message: 'no update is ready', status: 409, code: 'update_not_ready' };
  invoke.mockRejectedValue(Object.assign(new Error('x'), { ipc }));
  const { message, status, code } = ipc;
  await expect(invokeHost('updater.install')).rejects.toMatchObject({ name: 'TransportError', message, status, code });
  const bare = new Error("Error invoking remote method 'runtime.runOperation': Error: Session not found");
  expect(toTransportError(bare)).toMatchObject({ message: 'Session not found', status: undefined });
  expect(toTransportError('odd')).toMatchObject({ message: 'odd' });
  vi.stubGlobal('window', {});
  expect(getRarezazBridge).toThrow('rarezaz bridge unavailable');
});
