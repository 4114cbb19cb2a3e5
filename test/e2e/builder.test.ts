import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Handler, refuse } from '#demo-service/http.ts';
import { BUILDER_ROUTES } from '#demo-service/routes/builder.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { tokenTotal } from '#rarezaz/shared/token-stats.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { appSpec } from '#test/support/data/platform-data.ts';
import { RunningHost } from '../support/host/running-host.ts';

const INVOKE = '/api/build/invoke';

let service: CloudService;
let host: RunningHost;
let page: Page;
beforeAll(async () => {
  service = await CloudService.start();
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
  await host.signIn(service.issueToken());
  page = await host.window(/^\/$/);
  await page.getByRole('main').waitFor();
});
beforeEach(async () => {
  service.calls.length = 0;
  for (const path of [INVOKE, '/api/apps']) service.answerWith(path);
  await page.evaluate(() => {
    location.hash = '/';
  });
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

/** Starts the turn as usual, but drops the connection after its first tool call. */
const invokeAndDrop: Handler = async (call, state) => {
  const invoke = BUILDER_ROUTES[`POST ${INVOKE}`] ?? expect.unreachable();
  const { body, headers } = (await invoke(call, state)) as Response;
  let hasSentToolCall = false;
  const drop = new TransformStream<Uint8Array, Uint8Array>({
    transform(event, stream) {
      if (hasSentToolCall) throw new Error('dropped');
      hasSentToolCall = Buffer.from(event).includes('"tool-use"');
      stream.enqueue(event);
    },
  });
  return new Response(body?.pipeThrough(drop), { headers });
};

const callsTo = (path: string) => service.calls.filter(({ url }) => url.pathname === path);
const button = (name: string, within = page) => within.getByRole('button', { name, exact: true });

/** The chat and the status bar both show what the service has counted. */
async function expectTokenTotals(turns: number): Promise<void> {
  const [call] = callsTo(INVOKE);
  const { appId, sessionId } = call?.json<BuilderInvokeRequest>() ?? expect.unreachable();
  const total = tokenTotal(service.builderTranscript(appId, sessionId).tokenStats);
  await page.getByText(`${total.toLocaleString('en-US')} tokens this session · ${turns} turns`).waitFor();
  await page
    .getByRole('contentinfo')
    .getByText(`${(total / 1000).toFixed(1)}k tokens`)
    .waitFor();
}

test('a sentence becomes an app in its own window, despite reloads and a dropped connection', async () => {
  const chat = page.getByRole('log');
  await page.getByRole('main').locator('textarea').fill('A list for my errands');
  await page.keyboard.press('Enter');

  // Reload while the turn waits for an answer.
  await chat.getByText('What should the app be called?').waitFor();
  await page.reload();
  await chat.getByText('Errands', { exact: true }).click();
  await button('Submit').click();
  await button('Use this').first().waitFor();
  expect(await page.getByTitle('Sessions').innerText()).toBe('Errands');
  expect(await chat.getByText('A list for my errands').count()).toBe(1);
  expect(await chat.getByText('One question first.').count()).toBe(1);
  await expectTokenTotals(1);

  // The proposals can still be picked when they come from the history.
  await page.reload();
  service.answerWith(INVOKE, invokeAndDrop);
  await button('Compare full size').first().click();
  const board = page.getByRole('dialog', { name: 'Design directions' });
  await board.getByText('Water the plants').first().waitFor();
  await board.getByRole('listitem').filter({ hasText: 'Pinboard' }).getByRole('button', { name: 'Use this' }).click();
  await chat.getByText('Try it in the preview, then run it.').waitFor();
  await page.getByText('Draft synced').waitFor();

  // Each prompt was sent once, each step is shown once, and each turn is counted once.
  expect(callsTo(INVOKE).map(call => call.json<{ prompt: string }>().prompt)).toEqual([
    'A list for my errands',
    "Let's go with option C (“Pinboard”) — start building.",
  ]);
  expect(callsTo('/api/build/subscribe').map(({ query }) => Number(query.fromSeq) >= 0)).toEqual([false, true]);
  expect(await chat.locator('[data-status=done]').count()).toBe(2 + 7);
  await expectTokenTotals(2);

  await page.getByPlaceholder('New entry').last().fill('Buy stamps');
  await button('Add').last().click();
  await page.getByText('Buy stamps').waitFor();

  // The draft's rules really apply to a simulated role.
  await page.getByRole('button', { name: 'View as' }).click();
  await page.getByRole('menuitemradio', { name: 'As Reader' }).click();
  await button('Done').last().click();
  await page.getByText('permission denied').waitFor();

  await button('Run').click();
  const app = await host.window(/^\/app\//);
  await app.getByRole('heading', { name: 'Errands' }).waitFor();
  await app.getByText('Buy stamps').waitFor();
});

test('a description outlives a failed opening, and a prompt after a cancelled turn is answered', async () => {
  const spec = '/api/rarezaz/apps/books/spec';
  const meta = { id: 'books', name: 'Books', target: 'rarezaz' };
  service.answerWith('/api/apps', () => ({ appId: service.addApp(appSpec({ meta })).id }));
  service.answerWith(spec, () => refuse(503, 'Too busy'));
  await page.getByRole('main').locator('textarea').fill('A list for my books');
  await page.keyboard.press('Enter');
  await page.getByText('Too busy').waitFor();
  await button('My apps').click();
  service.answerWith(spec);
  await page.getByRole('navigation').getByRole('button', { name: 'Books' }).click();
  const composer = page.getByLabel('Describe the app or the next change…');
  expect(await composer.inputValue()).toBe('A list for my books');
  await composer.press('Enter');
  const log = page.getByRole('log');
  await log.getByText('Errands', { exact: true }).click();
  await button('Cancel').click();
  await button('Send').waitFor();
  expect(await button('Submit').isDisabled()).toBe(true);
  await log.getByText('The builder is still working').waitFor();

  await composer.fill('A list for my films');
  await composer.press('Enter');
  await log.getByText('Errands', { exact: true }).nth(1).click();
  await button('Submit').nth(1).click();
  await button('Use this').first().waitFor();
  expect(callsTo('/api/build/invoke/answer')).toHaveLength(1);
});
