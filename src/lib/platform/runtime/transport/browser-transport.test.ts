/*
 * Runs the browser transport against a local HTTP server, so that request bodies, chunking and
 * aborts pass through a real connection. A test assigns `answer`, calls the transport, and
 * compares what came back and often what the server noted in `seen`. Both variables are shared by
 * the whole file, so the tests must run one after another. A stub replaces the server where the
 * network has to fail or the keepalive flag is read.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { createBrowserTransport } from './browser-transport.ts';

// A real HTTP server, whose response each test sets.
interface Seen {
  method: string;
  url: string;
  body: string;
}
let answer: (response: ServerResponse) => unknown;
const seen: Seen[] = [];
/**
 * The request is recorded before it is answered, so `seen` already holds it when a caller gets its
 * response.
 */
const server = createServer(async (request: IncomingMessage, response) => {
  const body = Buffer.concat(await request.toArray()).toString();
  seen.push({ method: request.method ?? '', url: request.url ?? '', body });
  await answer(response);
});
let origin = '';
beforeAll(async () => {
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => void seen.splice(0));

/**
 * `origin` is read on each request, not here, because the port is known only once the server
 * listens: port 0 lets the system pick a free one.
 */
const transport = createBrowserTransport((path, init) => fetch(origin + path, init));
const reply =
  (status: number, body = '') =>
  (response: ServerResponse) =>
    response.writeHead(status).end(body);

const invoke = { appId: 'a', sessionId: 's', agentName: 'main', prompt: 'Hi' };
const call = { appId: 'a', operation: 'add', params: { n: 1 }, sessionId: undefined, origin: 'user' } as const;

test('an operation call sends its request without previewSelf', async () => {
  answer = reply(200, '{"result":[1],"sessionRenamed":"Trip","more":1}');
  // The body expected below also lacks sessionId, since JSON.stringify leaves out undefined
  // values.
  const result = await transport.runOperation({ ...call, previewAs: 'guest', previewSelf: { ownerRoles: ['x'] } });
  expect(result).toEqual({ result: [1], sessionRenamed: 'Trip' });
  expect(seen).toEqual([
    {
      method: 'POST',
      url: '/api/run/operation',
      body: '{"appId":"a","operation":"add","params":{"n":1},"origin":"user","previewAs":"guest"}',
    },
  ]);
});

test('error responses reach each caller in the form that it expects', async () => {
  const file = new File(['x'], 'x.txt');
  answer = reply(422, '{"error":"Name it.","code":"invalid_params"}');
  const refused = { name: 'TransportError', message: 'Name it.', status: 422, code: 'invalid_params' };
  await expect(transport.runOperation(call)).rejects.toMatchObject(refused);
  await expect(Array.fromAsync(transport.streamAi({ appId: 'a', params: {} }))).rejects.toMatchObject(refused);
  await expect(transport.uploadFile({ appId: 'a', file })).rejects.toMatchObject(refused);
  // A body that is not JSON has no message to pass on, so each caller's own fallback appears.
  answer = reply(502, '<html>');
  await expect(transport.runOperation(call)).rejects.toMatchObject({ message: 'unknown', status: 502 });
  await expect(transport.uploadFile({ appId: 'a', file })).rejects.toMatchObject({ message: 'HTTP 502' });
  await expect(transport.fetchInvokeOutcomes('s')).rejects.toThrow('outcome fetch failed: HTTP 502');
});

// The service's own error wins, other JSON is appended to the status, and a body that is not JSON
// leaves the status alone.
test.each([
  [409, '{"error":"agent_busy"}', 'agent_busy'],
  [500, '{"why":1}', 'HTTP 500 {"why":1}'],
  [502, '<html>', 'HTTP 502'],
])('a refused agent turn (%i, %s) is one error event', async (status, body, message) => {
  answer = reply(status, body);
  expect(await Array.fromAsync(transport.invokeAgent(invoke))).toEqual([{ ev: { type: 'error', message }, seq: null }]);
});

test('agent events are reassembled across chunks, and an unterminated one is dropped', async () => {
  // Only the first block and the last terminated one yield events. The latter's two data lines
  // join into one JSON object, and its id "x" is no number, so its seq is null.
  const text = [
    'id: 7\ndata: {"type":"progress","status":"Größe"}\n\n',
    ': comment\n\n \n\ndata: {broken\n\ndata: null\n\nid: x\nevent: e\ndata: {"type":\ndata: "done"}\n\n',
    'data: {"type":"cut off"}\n',
  ].join('');
  answer = async response => {
    // Single-byte writes can split "ö" and "ß", two bytes each in UTF-8, between chunks.
    for (const byte of Buffer.from(text)) response.write(Buffer.of(byte));
    response.end();
  };
  expect(await Array.fromAsync(transport.reattachAgent({ appId: 'a b', sessionId: 's', agentName: 'm' }))).toEqual([
    { ev: { type: 'progress', status: 'Größe' }, seq: 7 },
    { ev: { type: 'done' }, seq: null },
  ]);
  expect(seen[0]?.url).toBe('/api/agent/subscribe?appId=a+b&sessionId=s&agentName=m&fromSeq=-1');
});

test('an AI text is read to its end, past "done"', async () => {
  answer = reply(
    200,
    [
      'data: {"t":"delta","text":"Hé"}\r',
      '',
      'data: {"t":"delta"}',
      'data: {"t":"done"}',
      'data:{"t":"delta","text":"!"}',
      'data: {"t":"error"}',
      'data: {"t":"delta","text":"cut"}',
    ].join('\n'),
  );
  // The delta without text is skipped, the one after "done" still counts, and nothing after the
  // error is delivered.
  expect(await Array.fromAsync(transport.streamAi({ appId: 'a', params: {} }))).toEqual([
    { t: 'delta', text: 'Hé' },
    { t: 'done' },
    { t: 'delta', text: '!' },
    { t: 'error', error: 'stream error', code: undefined },
  ]);
});

test('a stream sends its request on the first read, and an abort ends it', async () => {
  const stop = new AbortController();
  // The response is never ended, so only the abort can finish the loop.
  answer = response => response.write('id: 1\ndata: {"type":"system"}\n\n');
  const items = transport.invokeAgent(invoke, { signal: stop.signal });
  // Gives a request sent too early time to reach the server. A generator's body does not run until
  // the first read.
  await new Promise(done => setTimeout(done, 20));
  expect(seen).toEqual([]);
  await expect(
    (async () => {
      for await (const _ of items) stop.abort();
    })(),
  ).rejects.toMatchObject({ name: 'AbortError' });
});

test('saving the state fails for network errors, but not for error responses', async () => {
  answer = reply(500);
  await transport.saveSessionState('s/1', { n: 1 });
  expect(seen).toEqual([{ method: 'POST', url: '/api/sessions/s%2F1/state', body: '{"state":{"n":1}}' }]);
  const offline = createBrowserTransport(() => Promise.reject(new TypeError('offline')));
  await expect(offline.saveSessionState('s', {})).rejects.toThrow('offline');
});

test('a final save uses keepalive unless the body is too large', async () => {
  const keptAlive: unknown[] = [];
  const { saveSessionState } = createBrowserTransport(async (_, init) => {
    keptAlive.push(init?.keepalive);
    return new Response();
  });
  await saveSessionState('s', { text: 'ü'.repeat(100) }, { keepalive: true });
  // 40,000 letters of two bytes each make 80,000 bytes, over the limit of 61,440 that a count of
  // characters would pass.
  await saveSessionState('s', { text: 'ü'.repeat(40_000) }, { keepalive: true });
  await saveSessionState('s', {});
  expect(keptAlive).toEqual([true, false, false]);
});

test('an asset has a direct URL only for a known version', () => {
  const cdnAssetUrls = { 'logo.png': 'https://cdn/logo' };
  const url = (name: string, versionId?: string) => transport.assetUrl({ appId: 'a b', name, versionId, cdnAssetUrls });
  // The object literal inherits `constructor`, so only a lookup of own fields sends that name to
  // the route.
  expect([url('logo.png', 'v1'), url('logo.png'), url('constructor', 'v1')]).toEqual([
    'https://cdn/logo',
    '/api/apps/a%20b/asset/logo.png',
    '/api/apps/a%20b/asset/constructor?v=v1',
  ]);
});
