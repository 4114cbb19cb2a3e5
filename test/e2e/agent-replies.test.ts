/*
 * Checks that an agent's turn, which needs data from this device midway, still arrives once when
 * the user leaves the page or the host restarts during it. The fake agent asks the device for rows
 * twice and pauses after the first answer until a test calls `goOn`. In that pause the test leaves
 * and comes back, so the second request has to reach whatever is connected by then. The final text
 * quotes a row from the device's answer, which shows that real rows were delivered. The prompt is
 * built into call ids and texts, and so keeps the turns of the shared service apart.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { CloudService } from '../fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

const allowedOperations = ['platform.db.query'];
/**
 * The seeded "Fern" is the row that the agent has to get from the device, and the list of plants
 * reveals an insert that ran twice.
 */
const SPEC = {
  version: '0.1',
  meta: { id: 'plants', name: 'Plants', target: 'rarezaz' },
  data: { collections: { plants: { schema: { name: 'string' }, seed: [{ name: 'Fern' }] } } },
  agents: { gardener: { mode: 'main' } },
  pages: {
    main: {
      type: 'Page',
      children: [
        { type: 'ChatPanel', agent: 'gardener', allowedOperations },
        {
          type: 'Button',
          label: 'Find a name',
          onClick: [
            {
              type: 'agent.invoke',
              agent: 'gardener',
              prompt: 'Find a name',
              allowedOperations,
              binding: { name: 'state.name' },
              outputSchema: {},
            },
            {
              type: 'operation.call',
              operation: 'platform.db.insert',
              params: { collection: 'plants', rows: [{ name: '{{ state.name }}' }] },
            },
          ],
        },
        { type: 'Text', content: 'Plants: {{ collection.plants.map("name") | json }}' },
      ],
    },
  },
};

let service: CloudService;
let host: RunningHost;
let apps = 0;
let appId: string;
let page: Page;
/** Lets the gardener go on with its turn. */
let goOn: () => void;
/** The ids of its calls to this device. */
const answered = () => service.toolAnswers.map(answer => (answer as { callId: string }).callId);

beforeAll(async () => {
  service = await CloudService.start();
  service.scripts.agent = async function* ({ sessionId, agentName, invokeId, prompt }) {
    // One promise serves both passes of the loop. The first pass waits for it, and the second
    // finds it resolved already, so a single `goOn` finishes the turn.
    const { promise, resolve } = Promise.withResolvers<void>();
    goOn = resolve;
    // The service keeps a transcript beside the stream, with the user's message in it before the
    // first event is sent.
    const chats = service.transcripts.getOrInsertComputed(sessionId, () => ({ [agentName]: [] }));
    const chat = chats[agentName] as object[];
    chat.push({ id: prompt, role: 'user', text: prompt });
    for (const callId of [`${prompt} 1`, `${prompt} 2`]) {
      yield { type: 'assistant-text', text: `I look: ${prompt}` };
      yield { type: 'tool-use', name: 'query' };
      yield { type: 'device-tool-call', callId, operation: 'platform.db.query', params: { collection: 'plants' } };
      // Waits for the device's answer to this very call, so the turn can't go on without it.
      await vi.waitFor(() => expect(answered()).toContain(callId));
      yield { type: 'tool-result' };
      await promise;
    }
    // The match turns into "Fern" within the text. Without such a row it would be "null", and the
    // tests would wait in vain for their text.
    const text = `${prompt}: ${JSON.stringify(service.toolAnswers.at(-1)).match(/Fern/)}`;
    // The same three texts that were streamed, so the stored reply and the live one read alike.
    const blocks = [`I look: ${prompt}`, `I look: ${prompt}`, text].map(each => ({ kind: 'text', text: each }));
    yield { type: 'assistant-text', text };
    // The reply enters the transcript only when it is complete. Until then, the transcript holds
    // just the user's message for this turn.
    chat.push({ id: text, role: 'assistant', text, blocks, tools: [], status: 'done' });
    const outcomes = service.outcomes.getOrInsertComputed(sessionId, () => []);
    outcomes.push({ invokeId, agentName, status: 'ok', output: { name: text }, at: Date.now() });
    yield { type: 'binding', updates: { 'state.name': text } };
    yield { type: 'done' };
  };
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
  await host.signIn(service.issueToken());
});
// An app opens with its newest session, so each test has an app of its own.
beforeEach(async () => {
  appId = `plants-${++apps}`;
  page = await host.openApp({ ...SPEC, meta: { ...SPEC.meta, id: appId } });
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

const log = () => page.getByRole('log');

async function restart(): Promise<void> {
  // Quits the host instead of killing it, then signs in again and opens the app that is already
  // installed.
  await host.quit();
  await host.start();
  await host.signIn(service.issueToken());
  page = await host.openInstalledApp(appId);
}

/**
 * Each key completes a test title and is also the prompt of that test.
 */
const leave: Record<string, () => Promise<unknown>> = {
  'the page is reloaded': () => page.reload(),
  'the window is closed': async () => {
    await page.close();
    // Later steps use the shared `page`, so it has to point to the new window.
    page = await host.openInstalledApp(appId);
  },
  'the host restarts': restart,
  'another session is shown for a while': async () => {
    // Kept because the page moves on to the new session, and this address leads back to the first
    // one.
    const url = page.url();
    await page.getByTitle('Sessions').click();
    await page.getByRole('menuitem', { name: 'New session' }).click();
    // These words are part of the prompt of this case, so their disappearance shows that the old
    // session has left the log.
    await log().getByText('another session').first().waitFor({ state: 'detached' });
    await page.evaluate(url => location.assign(url), url);
  },
};

test('after a restart, an awaited agent gets rows of this device, and its chain continues once', async () => {
  await page.getByRole('button', { name: 'Find a name' }).click();
  // Restarts only after the first query was answered, while the agent is holding its turn.
  await vi.waitFor(() => expect(answered()).toContain('Find a name 1'));
  await restart();
  goOn();
  await page.getByText('Plants: ["Fern","Find a name: Fern"]').waitFor();
  // The chain has finished by now. A second restart that ran it again would add a third name to
  // the list.
  await restart();
  await page.getByText('Plants: ["Fern","Find a name: Fern"]').waitFor();
});

test.each(Object.keys(leave))('a reply arrives once, with rows of this device, after %s', async way => {
  await page.getByRole('textbox').fill(way);
  await page.getByRole('textbox').press('Enter');
  await vi.waitFor(() => expect(answered()).toContain(`${way} 1`));
  await leave[way]?.();
  // Fails if the text is there twice, for instance once from the transcript and once from a
  // replayed stream.
  await log().getByText(`I look: ${way}`).waitFor();
  goOn();
  await log().getByText(`${way}: Fern`).waitFor();
  // The wait above ends once the reply is visible, and this states outright that there is one
  // copy.
  expect(await log().getByText(`${way}: Fern`).count()).toBe(1);
  // Each query was answered exactly once and in order. The filter drops the answers that other
  // tests left in the shared service.
  expect(answered().filter(callId => callId.startsWith(way))).toEqual([`${way} 1`, `${way} 2`]);
});
