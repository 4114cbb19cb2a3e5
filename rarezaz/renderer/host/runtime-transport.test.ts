import { beforeEach, expect, test, vi } from 'vitest';
import type { RunOperationRequest } from '#platform/runtime/transport/transport.ts';
import { createScriptedBridge, type ScriptedBridge } from '#test/fakes/scripted-bridge.ts';
import { createPreviewRuntimeTransport, rarezazRuntimeTransport } from './runtime-transport.ts';

const request: RunOperationRequest = { appId: 'app', operation: 'list', params: {}, origin: 'user' };
const stored = { id: 'f1', name: 'a.txt', size: 2, mimeType: null };

let bridge: ScriptedBridge;
beforeEach(() => {
  bridge = createScriptedBridge({
    'runtime.runOperation': () => ({ result: 1 }),
    'runtime.saveSessionState': () => ({ ok: true }),
    'runtime.uploadFile': () => stored,
    'rarezaz.grantPaths': () => ({ ok: true }),
  });
  vi.stubGlobal('window', { kivoRarezaz: bridge });
});

test('uploads files as bytes, and grants the app read access to local files it was given', async () => {
  const file = new File(['hi'], 'local.txt');
  expect(await rarezazRuntimeTransport.uploadFile({ appId: 'app', file })).toBe(stored);
  const { pathForFile } = rarezazRuntimeTransport;
  expect(pathForFile?.(file)).toBe('/home/local.txt');
  expect(pathForFile?.(file, { appId: 'app' })).toBe('/home/local.txt');
  expect(pathForFile?.(new File([], 'pasted.png'), { appId: 'app' })).toBeNull();
  expect(bridge.calls).toEqual([
    ['runtime.uploadFile', { appId: 'app', name: 'local.txt', mimeType: null, bytes: new TextEncoder().encode('hi') }],
    ['rarezaz.grantPaths', { appId: 'app', paths: ['/home/local.txt'] }],
  ]);
  expect(rarezazRuntimeTransport.fileUrl?.({ appId: 'a b', fileId: '1/2' })).toBe('kivo-asset://file/a%20b/1%2F2');
  expect(rarezazRuntimeTransport.fileUrl?.({ appId: 'a', fileId: '\ud83c' })).toBe('kivo-asset://file/a/%EF%BF%BD');
});

test('long parameters and a long state go as bytes, which the host needn’t parse', async () => {
  const rows = [{ text: 'ü'.repeat(1_000_000) }];
  const params = { collection: 'notes', none: undefined };
  await rarezazRuntimeTransport.runOperation({ ...request, params: { ...params, rows } });
  await rarezazRuntimeTransport.saveSessionState('s', { rows });
  await rarezazRuntimeTransport.saveSessionState('s', { n: 1 });
  const json = Buffer.from(JSON.stringify({ rows }));
  // `toEqual` takes seconds to compare so many bytes.
  const bytes = expect.toSatisfy(sent => json.equals(sent));
  expect(bridge.calls).toEqual([
    ['runtime.runOperation', { ...request, params, longParams: bytes }],
    ['runtime.saveSessionState', { sessionId: 's', state: bytes, isLast: false }],
    ['runtime.saveSessionState', { sessionId: 's', state: { n: 1 }, isLast: false }],
  ]);
});

test("the Builder's preview runs operations as the simulated viewer", async () => {
  await createPreviewRuntimeTransport({ previewAs: 'guest', previewSelf: undefined }).runOperation(request);
  expect(bridge.calls).toEqual([['runtime.runOperation', { ...request, previewAs: 'guest' }]]);
});
