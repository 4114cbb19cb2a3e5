import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { openAppStage } from '#test/support/pages/app-stage.ts';

const entry = (kind: string, payload: object, more = {}) => ({
  id: kind,
  kind,
  createdAt: 0,
  durationMs: null,
  status: 'ok',
  payload,
  ...more,
});

test('the log panel polls the service, and keeps its entries while a load fails', async ({ onTestFinished }) => {
  let reply = { status: 200, logs: [] as object[] };
  const server = createServer(({ url }, response) => {
    response.statusCode = url === '/api/sessions/a%2Fb/logs' ? reply.status : 404;
    response.end(JSON.stringify(reply));
  }).listen(0, '127.0.0.1');
  const [stage] = await Promise.all([openAppStage(), once(server, 'listening')]);
  onTestFinished(async () => {
    await stage.close();
    server.close();
  });
  const { page } = stage;
  await page.route('**/logs', async route => {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${new URL(route.request().url()).pathname}`;
    await route.fulfill({ response: await route.fetch({ url }) });
  });

  await stage.show({ pages: { home: { type: 'Page', children: [] } } }, { showLogs: true, sessionId: 'a/b' });
  await page.getByRole('button', { name: 'Show logs' }).click();
  await page.getByText('No events yet.').waitFor();

  const params = { text: 'x'.repeat(90) };
  reply.logs = [
    entry('operation.call', { operation: 'save', params }, { durationMs: 12, status: 'error' }),
    entry('agent.tool', {}),
    entry('agent.invocation', { prompt: 'p'.repeat(81) }),
    entry('error', { message: 'broken' }),
    entry('newer', {}),
  ];
  await page.getByText('5 events').waitFor();
  const rows = page.locator('aside button[aria-expanded]');
  const summaries = () =>
    rows.evaluateAll(all => all.map(row => [...row.querySelectorAll('span')].map(part => part.textContent).join('|')));
  const expected = [
    `OP|12ms|FAIL|save({"text":"${'x'.repeat(51)}…)`,
    'TOOL|?()',
    `AGENT|agent.invoke: ${'p'.repeat(80)} · 0 tool(s)`,
    'ERR|broken',
    '|',
  ];
  expect(await summaries()).toEqual(expected);
  await rows.nth(3).click();
  expect(await page.textContent('pre')).toBe('{\n  "message": "broken"\n}');

  reply = { status: 500, logs: [] };
  await page.getByText('HTTP 500').waitFor();
  expect(await summaries()).toEqual(expected);
  reply = { status: 200, logs: [entry('error', {})] };
  await page.getByRole('button', { name: 'Refresh' }).click();
  await page.getByText('1 event', { exact: true }).waitFor();
  expect(await page.getByText('HTTP 500').count()).toBe(0);
});
