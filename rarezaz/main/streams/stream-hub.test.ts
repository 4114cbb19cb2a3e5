import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentStreamItem } from '#platform/runtime/transport/transport.ts';
import type { StreamFrame, StreamRequest } from '#rarezaz/shared/stream-relay.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import type { RecordingPage } from '#test/fakes/shell/recording-window.ts';
import { type CloudClient, openCloudClient } from '../cloud/cloud.ts';
import { StreamHub } from './stream-hub.ts';

let service: CloudService;
let shell: RecordingShell;
let cloud: CloudClient;
let hub: StreamHub;

type Intercept = (scope: unknown, item: AgentStreamItem) => Promise<boolean>;

const openHub = (intercept: Intercept) =>
  new StreamHub(
    cloud,
    { prepareInvoke: async request => ({ ...request, device: { toolRelay: true } }), intercept },
    key => key,
  );

const turn = { appId: 'app', sessionId: 'session', agentName: 'helper' };
const ai = (prompt: string): StreamRequest => ({ kind: 'ai', req: { appId: 'app', params: { prompt } } });
const agent: StreamRequest = { kind: 'agent-invoke', req: { ...turn, prompt: 'Hello' } };
const builder: StreamRequest = {
  kind: 'builder-invoke',
  req: { appId: 'app', sessionId: 'session', prompt: 'A button', modelTier: 'basic' },
};

beforeEach(async () => {
  service = await CloudService.start();
  shell = new RecordingShell({ without: ['credentials'] });
  cloud = openCloudClient(shell, service.url);
  await cloud.setToken(service.issueToken());
  hub = openHub(async (_scope, { ev }) => (ev.type as string) === 'device-tool-call');
});
afterEach(() => service.close());

const newPage = () => shell.createWindow({ title: '', width: 100, height: 100 }).page;
const framesOf = (page: RecordingPage) => page.received.map(({ payload }) => payload as StreamFrame);

async function ended(page: RecordingPage): Promise<StreamFrame[]> {
  await vi.waitFor(() => expect(framesOf(page).at(-1)?.kind).toBe('end'));
  return framesOf(page);
}

test('each page gets only its own frames, after the reply, and one end frame', async () => {
  const pages = [newPage(), newPage()];
  const ids = pages.map((page, at) => hub.start(page, ai(`question ${at}`)).id);
  await Promise.resolve();
  expect(pages.flatMap(framesOf)).toEqual([]);
  for (const [at, page] of pages.entries()) {
    const id = ids[at];
    expect(await ended(page)).toEqual([
      { id, kind: 'ai', frame: { t: 'delta', text: 'An answer to: ' } },
      { id, kind: 'ai', frame: { t: 'delta', text: `question ${at}` } },
      { id, kind: 'ai', frame: { t: 'done' } },
      { id, kind: 'end' },
    ]);
  }
});

test('device tool calls are not forwarded to the page', async () => {
  service.scripts.agent = () => [{ type: 'device-tool-call', callId: '1' }, { type: 'done' }];
  const page = newPage();
  hub.start(page, agent);
  expect(await ended(page)).toMatchObject([{ kind: 'agent', item: { ev: { type: 'done' }, seq: 1 } }, { kind: 'end' }]);

  const later = newPage();
  hub.start(later, { kind: 'something else', req: turn } as unknown as StreamRequest);
  expect(await ended(later)).toMatchObject([{ kind: 'agent', item: { seq: 1 } }, { kind: 'end' }]);
});

test('an error is delivered in the end frame', async () => {
  const page = newPage();
  service.requiredHostVersion = '9.0.0';
  const { id } = hub.start(page, builder);
  expect(await ended(page)).toEqual([
    {
      id,
      kind: 'end',
      error: { __kivoIpcError: true, message: 'Kivo Rarezaz must be updated', status: 426, code: 'upgrade_required' },
    },
  ]);
});

test('a dropped connection has no status, unlike a rejected request', async () => {
  service.scripts.agent = async function* () {
    yield { type: 'progress' };
    await new Promise(() => {});
  };
  const page = newPage();
  const { id } = hub.start(page, agent);
  await vi.waitFor(() => expect(framesOf(page)).toHaveLength(1));
  await service.close();
  const error = { __kivoIpcError: true, message: expect.any(String) };
  expect((await ended(page)).at(-1)).toEqual({ id, kind: 'end', error });
});

test.each([ai('Hello'), agent, builder])(
  'cancelling ends the stream "$kind" without an error, and not its turn',
  async request => {
    const { promise: goOn, resolve } = Promise.withResolvers<void>();
    async function* slowly() {
      yield { type: 'assistant-text', text: 'One', t: 'delta' };
      await goOn;
      yield { type: 'assistant-text', text: 'Two', t: 'delta' };
    }
    Object.assign(service.scripts, { ai: slowly, agent: slowly, builder: slowly });
    const page = newPage();
    const { id } = hub.start(page, request);
    await vi.waitFor(() => expect(framesOf(page)).toHaveLength(1));
    hub.cancel('unknown');
    hub.cancel(id);
    expect((await ended(page)).slice(1)).toEqual([{ id, kind: 'end' }]);
    resolve();
    await vi.waitFor(() => expect([...service.turns.values()][0]?.events).toHaveLength(2));
  },
);

test('a page that has loaded again gets no frames of its earlier streams', async () => {
  const { promise: goOn, resolve } = Promise.withResolvers<void>();
  service.scripts.agent = async function* () {
    yield { type: 'progress' };
    await goOn;
    yield { type: 'result' };
  };
  const page = newPage();
  hub.start(page, agent);
  await vi.waitFor(() => expect(framesOf(page)).toHaveLength(1));
  page.documentId = 'reloaded';
  resolve();
  const { id } = hub.start(page, ai('Hello'));
  await ended(page);
  expect(
    framesOf(page)
      .slice(1)
      .every(frame => frame.id === id),
  ).toBe(true);
});

test('a stream outlives its page and is cancelled on quit', async () => {
  const { promise: goOn, resolve } = Promise.withResolvers<void>();
  const seen: string[] = [];
  const watched = openHub(async (_scope, { ev }) => seen.push(ev.type) < 0);
  service.scripts.agent = async function* () {
    yield { type: 'progress' };
    await goOn;
    yield { type: 'result' };
    await new Promise(() => {});
  };
  const page = newPage();
  watched.start(page, agent);
  await vi.waitFor(() => expect(seen).toEqual(['progress']));
  page.isDestroyed = true;
  resolve();
  await vi.waitFor(() => expect(seen).toEqual(['progress', 'result']));
  page.isDestroyed = false;
  watched.cancelAll();
  expect((await ended(page)).at(-1)).toMatchObject({ kind: 'end' });
});
