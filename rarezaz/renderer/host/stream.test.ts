import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentInvokeRequest, AgentReattachRequest } from '#platform/runtime/transport/transport.ts';
import type { IpcErrorEnvelope } from '#rarezaz/shared/ipc-error.ts';
import type { BuilderInvokeRequest, StreamFrame } from '#rarezaz/shared/stream-relay.ts';
import { createScriptedBridge, type ScriptedBridge } from '#test/fakes/scripted-bridge.ts';
import { builderTransport } from './builder-transport.ts';
import { rarezazRuntimeTransport } from './runtime-transport.ts';
import { openHostStream } from './stream.ts';

const ai = (text: string, id = 's1'): StreamFrame => ({ id, kind: 'ai', frame: { t: 'delta', text } });
const builder = (type: string): StreamFrame => ({ id: 's1', kind: 'builder', item: { ev: { type }, seq: 1 } });
const end = (error?: IpcErrorEnvelope): StreamFrame => ({ id: 's1', kind: 'end', ...(error && { error }) });
const refusal: IpcErrorEnvelope = { __kivoIpcError: true, message: 'No credits', status: 402, code: 'no_credits' };
const aiRequest = { kind: 'ai', req: { appId: 'app', params: {} } } as const;

let bridge: ScriptedBridge;
/** The pending reply to `stream.start`. */
let started: PromiseWithResolvers<{ id: string }>;
beforeEach(() => {
  started = Promise.withResolvers();
  bridge = createScriptedBridge({ 'stream.start': () => started.promise, 'stream.cancel': () => ({ ok: true }) });
  vi.stubGlobal('window', { kivoRarezaz: bridge });
});

/** Emits these frames before `stream.start` resolves with the stream id. */
function start(...frames: readonly StreamFrame[]): void {
  for (const frame of frames) bridge.emit('stream:frame', frame);
  started.resolve({ id: 's1' });
}
const cancels = () => bridge.calls.filter(([channel]) => channel === 'stream.cancel').length;

/** Everything the stream yields, followed by the error if it throws. */
async function readAll(stream: AsyncIterable<unknown>): Promise<unknown[]> {
  const items: unknown[] = [];
  try {
    for await (const item of stream) items.push(item);
  } catch (error) {
    const { name, message, status, code } = error as Record<string, unknown>;
    items.push({ name, message, status, code });
  }
  return items;
}

test('yields the frames of its own stream in order, including those that arrive before its id', async () => {
  const reading = readAll(openHostStream(aiRequest));
  start(ai('a'), ai('foreign', 's2'));
  await vi.waitFor(() => expect(bridge.calls).toHaveLength(1));
  await started.promise;
  for (const frame of [ai('foreign', 's2'), ai('b'), end()]) bridge.emit('stream:frame', frame);
  expect(await reading).toEqual([ai('a'), ai('b'), end()]);
  expect([cancels(), bridge.listening]).toEqual([0, 0]);
});

test('a stream that fails to start throws and removes its listener', async () => {
  started.reject(Object.assign(new Error('Busy'), { ipc: { ...refusal, message: 'Busy' } }));
  expect(await readAll(openHostStream(aiRequest))).toEqual([
    { name: 'TransportError', message: 'Busy', status: 402, code: 'no_credits' },
  ]);
  expect([cancels(), bridge.listening]).toEqual([0, 0]);
});

test('returning from the iterator early cancels the stream', async () => {
  const stream = openHostStream(aiRequest);
  const first = stream.next();
  start(ai('a'));
  await first;
  await stream.return(undefined);
  expect([cancels(), bridge.listening]).toEqual([1, 0]);
});

test.each(['before', 'after'])('a signal that fires %s the id is known cancels the stream once', async moment => {
  const controller = new AbortController();
  const reading = readAll(openHostStream(aiRequest, { signal: controller.signal }));
  if (moment === 'before') controller.abort();
  start();
  await vi.waitFor(() => expect(bridge.calls.length).toBeGreaterThan(0));
  await started.promise;
  if (moment === 'after') setTimeout(() => controller.abort());
  await vi.waitFor(() => expect(cancels()).toBe(1));
  bridge.emit('stream:frame', end());
  expect(await reading).toEqual([end()]);
  expect(cancels()).toBe(1);
});

const failed = { name: 'TransportError', message: 'No credits', status: 402, code: 'no_credits' };
const broken: IpcErrorEnvelope = { __kivoIpcError: true, message: 'terminated' };
const agent: StreamFrame = { id: 's1', kind: 'agent', item: { ev: { type: 'assistant-text', text: 'Hi' }, seq: 4 } };
const agentFailure = { ev: { type: 'error', message: 'No credits', code: 'no_credits' }, seq: null };
test.each([
  [
    'AI text throws',
    () => rarezazRuntimeTransport.streamAi(aiRequest.req),
    [ai('a'), end(refusal)],
    [{ t: 'delta', text: 'a' }, failed],
  ],
  [
    'an agent turn yields an error event',
    () => rarezazRuntimeTransport.invokeAgent({} as AgentInvokeRequest),
    [end(refusal)],
    [agentFailure],
  ],
  [
    'an agent turn that never reached the service yields an error event',
    () => rarezazRuntimeTransport.invokeAgent({} as AgentInvokeRequest),
    [end({ ...broken, code: 'offline' })],
    [{ ev: { type: 'error', message: 'terminated', code: 'offline' }, seq: null }],
  ],
  [
    'a running agent turn ends silently on a lost connection',
    () => rarezazRuntimeTransport.invokeAgent({} as AgentInvokeRequest),
    [agent, end(broken)],
    [agent.item],
  ],
  [
    'a re-attached agent turn ends silently, even if it was refused',
    () => rarezazRuntimeTransport.reattachAgent({} as AgentReattachRequest),
    [end(refusal)],
    [],
  ],
  [
    'a refused Builder turn throws',
    () => builderTransport.invoke({} as BuilderInvokeRequest),
    [end(refusal)],
    [failed],
  ],
  [
    'a running Builder turn ends silently',
    () => builderTransport.invoke({} as BuilderInvokeRequest),
    [builder('thinking'), end(refusal)],
    [{ ev: { type: 'thinking' }, seq: 1 }],
  ],
] as const)('when a stream ends with an error, %s', async (_, open, frames, items) => {
  const reading = readAll(open());
  start(...frames);
  expect(await reading).toEqual(items);
});

test('a Builder turn with an aborted signal throws immediately', async () => {
  const reading = readAll(builderTransport.invoke({} as BuilderInvokeRequest, { signal: AbortSignal.abort() }));
  start();
  expect(await reading).toMatchObject([{ name: 'AbortError' }]);
  expect(cancels()).toBeGreaterThan(0);
});
