import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { AGENT_ROUTES } from '#demo-service/routes/agents.ts';
import NOTES from '../../examples/notes.json' with { type: 'json' };
import { breakOff, CloudService } from '../fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

let service: CloudService;
let host: RunningHost;
let launchpad: Page;
let notes: Page;
beforeAll(async () => {
  service = await CloudService.start();
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
  await host.signIn(service.issueToken());
  launchpad = await host.window(/^\/$/);
  notes = await host.openApp(NOTES);
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

const card = (title: string) => notes.locator('.kivo-card', { hasText: title });

/** The host's menus lie in a closed shadow root, which only the accessibility tree shows. */
async function chooseFromHostMenu(label: string): Promise<void> {
  const browser = await notes.context().newCDPSession(notes);
  const backendNodeId = await vi.waitFor(async () => {
    const { nodes } = await browser.send('Accessibility.getFullAXTree');
    const item = nodes.find(({ role, name }) => role?.value === 'menuitem' && name?.value === label);
    if (!item?.backendDOMNodeId) throw new Error(`no menu item "${label}"`);
    return item.backendDOMNodeId;
  });
  const [x = 0, y = 0] = (await browser.send('DOM.getContentQuads', { backendNodeId })).quads[0] ?? [];
  await notes.mouse.click(x + 10, y + 10);
}

test('a chat turn reads rows through the device relay and survives a dropped connection', async () => {
  const cut = Promise.withResolvers<void>();
  service.scripts.agent = async function* () {
    const params = { collection: 'notes', where: { folder: 'work' } };
    yield { type: 'tool-use', name: 'mcp__kivo__db_query', input: params };
    yield { type: 'device-tool-call', callId: 'read', operation: 'platform.db.query', params };
    await vi.waitFor(() => expect(service.toolAnswers).toHaveLength(1));
    const [{ value: rows }] = service.toolAnswers as [{ value: { title: string }[] }];
    yield { type: 'assistant-text', text: 'I found' };
    await cut.promise;
    yield { type: 'assistant-text', text: `I found **${rows.map(({ title }) => title)}**.` };
    yield { type: 'done' };
  };
  service.answerWith('/api/agent/invoke', breakOff(AGENT_ROUTES['POST /api/agent/invoke'], cut.promise));

  await notes.getByRole('option', { name: 'Ask your notes' }).click();
  await notes.getByRole('button', { name: 'What is still open at work?' }).click();
  const log = notes.getByRole('log');
  await log.getByText('I found').waitFor();
  expect(await notes.locator('[data-kivo-status-bar]').textContent()).toContain('assistant running');
  cut.resolve();

  await notes.getByRole('button', { name: 'Send' }).waitFor();
  const transcript =
    'You:What is still open at work?Assistant:db_query(collection=notes, where={…})I found Kick-off with Studio Arai.';
  expect(await log.textContent()).toBe(transcript);
  expect(service.calls.filter(({ url }) => url.pathname === '/api/agent/subscribe')).toHaveLength(1);
  expect(service.toolAnswers).toHaveLength(1);

  await notes.getByRole('button', { name: 'Activity' }).click();
  expect(await notes.locator('[data-kivo-host-inspector]').textContent()).toContain(transcript);
});

test("the host's context menu runs an item that follows a separator, on the row that was clicked", async () => {
  await notes.getByRole('option', { name: 'All notes' }).click();
  await card('Lentil soup').click({ button: 'right' });
  await chooseFromHostMenu('Move to Trash');
  await card('Lentil soup').waitFor({ state: 'detached' });
  expect(
    await notes
      .getByRole('option', { name: /^Trash/ })
      .first()
      .textContent(),
  ).toBe('Trash1');
});

function writeTempFile(name: string, content: string | Uint8Array): string {
  const folder = mkdtempSync(join(tmpdir(), 'picked-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

/** Answers the file picker that `open` shows. Playwright's `setFiles` would send a copy without a path. */
async function pickFile(page: Page, open: () => Promise<void>, path: string): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  await browser.send('Page.enable');
  await browser.send('Page.setInterceptFileChooserDialog', { enabled: true });
  const opened = new Promise<{ backendNodeId?: number }>(resolve => browser.once('Page.fileChooserOpened', resolve));
  await open();
  await browser.send('DOM.setFileInputFiles', { files: [path], backendNodeId: (await opened).backendNodeId ?? 0 });
}

test('an app can read a file that was dropped on its DropZone', async () => {
  const path = writeTempFile('packing.txt', 'Passport');
  await notes.getByRole('button', { name: 'Import…' }).click();
  const zone = notes.locator('[data-kivo-drop-zone]');
  await zone.hover();
  const { x, y } = (await zone.boundingBox()) as { x: number; y: number };
  const browser = await notes.context().newCDPSession(notes);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    await browser.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 20, data });
  }
  await card('packing.txt').waitFor();
  expect(await notes.getByRole('textbox', { name: 'Text' }).inputValue()).toBe('Passport');
});

test("an app can read a file that was chosen in its DropZone's picker", async () => {
  await notes.getByRole('button', { name: 'Import…' }).click();
  await pickFile(notes, () => notes.locator('[data-kivo-drop-zone]').click(), writeTempFile('todo.txt', 'Water'));
  await card('todo.txt').waitFor();
  expect(await notes.getByRole('textbox', { name: 'Text' }).inputValue()).toBe('Water');
});

test('a new note starts in its title, and is stored once it is saved', async () => {
  const cards = notes.locator('.kivo-card');
  await notes.getByRole('button', { name: 'Welcome to Notes' }).click();
  const count = await cards.count();
  await notes.keyboard.press('Control+n');
  const dialog = notes.getByRole('dialog');
  await dialog.getByLabel('Title').and(notes.locator(':focus')).waitFor();
  await notes.keyboard.type('Tea list');
  await notes.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await cards.count()).toBe(count);

  await notes.keyboard.press('Control+n');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await card('Tea list').waitFor();
  await notes.getByRole('textbox', { name: 'Title' }).and(notes.locator(':enabled')).waitFor();
  expect(await notes.getByRole('textbox', { name: 'Title' }).inputValue()).toBe('Tea list');
});

test('sessions that belong in the sidebar get a switcher on a page without WindowShell', async () => {
  const link = (to: string) => ({ type: 'Button', label: `To ${to}`, onClick: [{ type: 'navigate', to }] });
  const own = await host.openApp({
    version: '0.1',
    meta: { id: 'mixed', name: 'Mixed', target: 'rarezaz', rarezaz: { sessions: 'sidebar' } },
    pages: {
      framed: { type: 'Page', children: [{ type: 'WindowShell', children: [link('plain')] }] },
      plain: { type: 'Page', children: [link('framed')] },
    },
  });
  await launchpad.evaluate(() => {
    location.hash = '/app/mixed';
  });
  for (const [page, place] of [
    [own, '[data-kivo-host-strip]'],
    [launchpad, '.host-titlebar'],
  ] as const) {
    const pickers = () =>
      Promise.all([page.locator('[data-kivo-session-sidebar]').count(), page.getByTitle('Sessions').count()]);
    await expect.poll(pickers).toEqual([1, 0]);
    await page.getByRole('button', { name: 'To plain' }).click();
    await page.locator(place).getByTitle('Sessions').waitFor();
    await page.getByRole('button', { name: 'To framed' }).click();
    await expect.poll(pickers).toEqual([1, 0]);
  }
});
