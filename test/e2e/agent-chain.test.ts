/*
 * Checks that a button's two actions, asking an agent and then storing its answer, run to the end
 * once although connections break and the host is killed. A fake cloud service plays the agent: it
 * streams a first text, then holds the turn until a test resolves `finish` with the answer. The
 * answer travels through the page's state into a collection, whose contents the page displays.
 * Both tests share the service and the host, but each has an app of its own. A turn makes a new
 * `finish`, so a test has to start the turn before it resolves it.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { refuse } from '#demo-service/http.ts';
import { AGENT_ROUTES } from '#demo-service/routes/agents.ts';
import { breakOff, CloudService } from '../fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

/**
 * The second action reads the state that the agent's binding fills, so it has to wait for the
 * agent. The page prints the whole collection, so an action that ran twice would show up as a
 * repeated text.
 */
const SPEC = {
  version: '0.1',
  meta: { id: 'digest', name: 'Digest', target: 'rarezaz' },
  data: { collections: { digests: { schema: { text: 'string' } } } },
  agents: { writer: { mode: 'sub', persona: 'You write digests.' } },
  pages: {
    main: {
      type: 'Page',
      children: [
        {
          type: 'Button',
          label: 'Write',
          onClick: [
            {
              type: 'agent.invoke',
              agent: 'writer',
              prompt: 'Write',
              outputSchema: {},
              binding: { text: 'state.text' },
            },
            {
              type: 'operation.call',
              operation: 'platform.db.insert',
              params: { collection: 'digests', rows: [{ text: '{{ state.text }}' }] },
            },
          ],
        },
        { type: 'Text', content: 'Digests: {{ collection.digests.map("text") | json }}' },
        { type: 'ChatPanel', agent: 'writer' },
      ],
    },
  },
};

let service: CloudService;
let host: RunningHost;
let apps = 0;
let appId: string;
let page: Page;
/** Lets the agent finish its turn. */
let finish: PromiseWithResolvers<string>;
beforeAll(async () => {
  service = await CloudService.start();
  service.scripts.agent = async function* ({ sessionId, invokeId, agentName }) {
    // Replaced in each turn, so resolving it ends the latest turn only.
    finish = Promise.withResolvers();
    yield { type: 'assistant-text', text: 'Reading' };
    const text = await finish.promise;
    // Recorded before the answer is streamed, so the outcome is on the service even if the stream
    // doesn't reach the host.
    const outcomes = service.outcomes.getOrInsertComputed(sessionId, () => []);
    outcomes.push({ invokeId, agentName, status: 'ok', output: { text }, at: Date.now() });
    yield { type: 'binding', updates: { 'state.text': text } };
    yield { type: 'done' };
    // Keeps the connection open.
    await new Promise(() => {});
  };
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
  await host.signIn(service.issueToken());
});
beforeEach(async () => {
  // Gives "digest-1", then "digest-2", so that no test sees the digests of another.
  appId = `digest-${++apps}`;
  page = await host.openApp({ ...SPEC, meta: { ...SPEC.meta, id: appId } });
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

const callsTo = (path: string) => service.calls.filter(({ url }) => url.pathname === path).length;

async function write(): Promise<void> {
  // The service keeps its calls across tests, so the new turn is recognised by an increase and not
  // by a fixed number.
  const turns = callsTo('/api/agent/invoke');
  await page.getByRole('button', { name: 'Write' }).click();
  await vi.waitFor(() => expect(callsTo('/api/agent/invoke')).toBe(turns + 1));
  // Earlier turns leave the same text in the chat, and waiting on several matches would fail
  // without `last()`.
  await page.getByText('Reading').last().waitFor();
}

async function reopen(): Promise<void> {
  await host.start();
  await host.signIn(service.issueToken());
  page = await host.openInstalledApp(appId);
}

/**
 * The closing bracket is part of the text, so `["Two"]` doesn't match once a second digest has
 * followed.
 */
const digests = (...texts: string[]) => page.getByText(`Digests: ${JSON.stringify(texts)}`).waitFor();

test('a result outlives a connection that breaks and a service that then refuses for a moment', async () => {
  const cut = Promise.withResolvers<void>();
  service.answerWith('/api/agent/invoke', breakOff(AGENT_ROUTES['POST /api/agent/invoke'], cut.promise));
  // The first attempt to subscribe removes this answer and is refused, so the next one gets the
  // normal route.
  service.answerWith('/api/agent/subscribe', () => {
    service.answerWith('/api/agent/subscribe');
    return refuse(503, 'Restarting');
  });
  await write();
  cut.resolve();
  // One call is the refused one and the other is the retry. The agent finishes only after that, so
  // its result can't have come over the first connection.
  await vi.waitFor(() => expect(callsTo('/api/agent/subscribe')).toBe(2));
  finish.resolve('One');
  await digests('One');
  // The service is shared, and the next test needs an invoke route that doesn't break.
  service.answerWith('/api/agent/invoke');
});

test('actions that await an agent run once, even if the host dies just before or just after', async () => {
  await write();
  await host.kill();
  // The agent finishes while no host is running, so the result has to be picked up after the
  // restart.
  finish.resolve('Two');
  await reopen();
  await digests('Two');
  // This time the insert has just been seen. If the chain ran again after the restart, "Two" would
  // be listed twice below.
  await host.kill();
  await reopen();
  await write();
  finish.resolve('Three');
  await digests('Two', 'Three');
});
