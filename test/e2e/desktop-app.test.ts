import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { AGENT_ROUTES } from '#demo-service/routes/agents.ts';
import { breakOff, CloudService } from '../fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';
import { loadedLibraries } from '../support/pages/loaded-libraries.ts';

const call = (operation: string, params: object, writeTo?: string) => ({
  type: 'operation.call',
  operation: `platform.${operation}`,
  params,
  writeTo,
});

const NOTES = {
  version: '0.1',
  meta: {
    id: 'notes',
    name: 'Notes',
    target: 'rarezaz',
    rarezaz: { permissions: { fs: { read: ['picked'] } } },
  },
  data: {
    collections: {
      notes: {
        schema: { title: 'string', folder: 'string' },
        seed: [
          { title: 'Kick-off', folder: 'work' },
          { title: 'Soup', folder: 'personal' },
        ],
      },
    },
  },
  agents: { assistant: { mode: 'main', allowedOperations: ['platform.db.query'] } },
  pages: {
    home: {
      type: 'Page',
      children: [
        {
          type: 'WindowShell',
          children: [
            {
              type: 'List',
              source: '{{ collection.notes }}',
              children: [
                {
                  type: 'Card',
                  title: '{{ this.title }}',
                  children: [
                    { type: 'Text', content: '{{ this.folder }}' },
                    {
                      type: 'ContextMenu',
                      items: [
                        { label: 'Copy' },
                        { kind: 'separator' },
                        {
                          label: 'Move to Trash',
                          actions: [
                            call('db.update', {
                              collection: 'notes',
                              where: { _id: '{{ this._id }}' },
                              patch: { folder: 'trash' },
                            }),
                          ],
                        },
                      ],
                    },
                  ],
                },
              ],
            },
            {
              type: 'DropZone',
              onDrop: [
                call('rarezaz.fs.read', { path: '{{ this.paths.first }}' }, '$.file'),
                call('db.insert', {
                  collection: 'notes',
                  rows: [{ title: '{{ this.files.first.name }}', folder: '{{ $.file.content }}' }],
                }),
              ],
            },
            {
              type: 'ChatPanel',
              agent: 'assistant',
              allowedOperations: ['platform.db.query'],
              suggestions: [{ label: 'What is still open at work?' }],
            },
          ],
          statusBar: [{ type: 'StatusBar' }],
        },
      ],
    },
  },
};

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

  await notes.getByRole('button', { name: 'What is still open at work?' }).click();
  const log = notes.getByRole('log');
  await log.getByText('I found').waitFor();
  expect(await notes.locator('[data-kivo-status-bar]').textContent()).toContain('assistant running');
  cut.resolve();

  await notes.getByRole('button', { name: 'Send' }).waitFor();
  const transcript = 'You:What is still open at work?Assistant:db_query(collection=notes, where={…})I found Kick-off.';
  expect(await log.textContent()).toBe(transcript);
  expect(service.calls.filter(({ url }) => url.pathname === '/api/agent/subscribe')).toHaveLength(1);
  expect(service.toolAnswers).toHaveLength(1);

  await notes.getByRole('button', { name: 'Activity' }).click();
  expect(await notes.locator('[data-kivo-host-inspector]').textContent()).toContain(transcript);
});

test("the host's context menu runs an item that follows a separator, on the row that was clicked", async () => {
  await card('Soup').click({ button: 'right' });
  await chooseFromHostMenu('Move to Trash');
  await card('Soup').getByText('trash').waitFor();
  await card('Kick-off').getByText('work').waitFor();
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
  const zone = notes.locator('[data-kivo-drop-zone]');
  await zone.hover();
  const { x, y } = (await zone.boundingBox()) as { x: number; y: number };
  const browser = await notes.context().newCDPSession(notes);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    await browser.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 20, data });
  }
  await card('packing.txt').getByText('Passport').waitFor();
});

test("an app can read a file that was chosen in its DropZone's picker", async () => {
  await pickFile(notes, () => notes.locator('[data-kivo-drop-zone]').click(), writeTempFile('todo.txt', 'Water'));
  await card('todo.txt').getByText('Water').waitFor();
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
  await launchpad.evaluate(() => {
    location.hash = '/';
  });
});

test('a library is loaded when it is needed, and the chosen language is kept after a restart', async () => {
  const host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  onTestFinished(() => host.remove());
  await host.start();
  const i18n = { mode: 'auto', defaultLocale: 'en', supportedLocales: ['en', 'ja'] };
  const markers = "{{ [{lat: 39.36, lng: -9.16, label: 'Óbidos', description: 'Walk the town wall.'}] }}";
  const app = await host.openApp({
    version: '0.1',
    meta: { id: 'trip', name: 'Trip', target: 'rarezaz', i18n },
    pages: {
      home: {
        type: 'Page',
        children: [
          { type: 'LanguageSwitcher' },
          { type: 'Chart', variant: 'bar', title: 'Costs', source: '{{ [{x: 1, y: 2}] }}' },
          { type: 'Switch', label: 'Map', bindTo: 'map' },
          { type: 'Map', markers, showIf: 'state.map' },
        ],
      },
    },
  });
  await app.getByRole('application', { name: 'Costs' }).waitFor();
  expect(await loadedLibraries(app)).toEqual(['chart']);
  await app.getByRole('switch').click();
  await app.getByRole('button', { name: 'Óbidos', exact: true }).click();
  await app.locator('.leaflet-popup').getByText('Walk the town wall.').waitFor();
  expect(await loadedLibraries(app)).toEqual(['chart', 'map']);

  await app.getByLabel('Language').selectOption('ja');
  await host.quit();
  await host.start('kivo://open/trip');
  const reopened = await host.window(/^\/app\/trip/);
  expect(await reopened.getByRole('combobox').inputValue()).toBe('ja');
});
