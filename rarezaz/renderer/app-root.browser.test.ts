import { afterAll, beforeAll, expect, test } from 'vitest';
import type { HostEvent } from '#rarezaz/shared/api.ts';
import type { OpenedApp } from '#rarezaz/shared/installed-app.ts';
import { appSpec } from '#test/support/data/platform-data.ts';
import { openTestPage, type Tested, type TestPage } from '#test/support/pages/page.ts';
import type * as WindowPage from '#test/support/pages/window-page.tsx';

declare const window: { tested: Tested<typeof WindowPage> };

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('window-page');
  await opened.page.evaluate(() => window.tested.render(window.tested.createElement(window.tested.Window)));
});
afterAll(() => opened.close());

const text = (content: string) => opened.page.getByText(content).waitFor();
const button = (name: string) => opened.page.getByRole('button', { name });
const answer = (channel: string, reply: unknown) =>
  opened.page.evaluate(([channel, reply]) => window.tested.answer(channel as string, reply), [channel, reply]);
const emit = (event: HostEvent, payload: object) =>
  opened.page.evaluate(([event, payload]) => window.tested.bridge.emit(event as 'apps:changed', payload as never), [
    event,
    payload,
  ] as const);
const calls = (channel: string) =>
  opened.page.evaluate(channel => window.tested.bridge.calls.filter(([name]) => name === channel), channel);

/** The `apps.open` reply for an app with this document and these sessions; the first session is open. */
function openedApp(id: string, spec: object, names = ['First']): Record<keyof OpenedApp, unknown> {
  const app = { id, name: 'Notes', minHostVersion: '9.1.0', provenance: 'local' };
  const sessions = names.map(name => ({ id: name, name, createdAt: '2026-01-01T00:00:00Z' }));
  const [session] = sessions;
  const viewer = { id: 'device', name: 'Ada', avatar: null };
  return { app, spec, viewer, session, sessions, initialState: {}, initialMessages: [], initialActivities: [] };
}

async function openApp(id: string, ...rest: [spec: object, names?: string[]]): Promise<void> {
  await answer('apps.open', openedApp(id, ...rest));
  await emit('host:navigate', { route: `/app/${id}` });
}

test('an app that fails to open shows the error and a Back button', async () => {
  await answer('apps.open', 'This app was revoked');
  await emit('host:navigate', { route: '/app/gone' });
  await text('This app was revoked');
  await button('Back').click();
  await text('What would you like to build?');
});

test('an app written for a newer host shows the required version, or counts its unsupported parts', async () => {
  await openApp('future', { ...appSpec(), version: '9.0' });
  await text('Kivo Rarezaz needs to be updated (≥ 9.1.0)');

  const children = [{ type: 'Text', content: 'Old and known' }, { type: 'Hologram' }];
  await openApp('partly', appSpec({ pages: { main: { type: 'Page', children } } }));
  await text('Old and known');
  await text("1 part of this app can't be shown by this version");
  await button('Back').click();
});

test('an app never shows the source of a formatted text, not even the first one', async () => {
  await opened.page.evaluate(() => {
    const look = () => document.body.textContent.includes('**') && console.error('shows the source');
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  });
  const errors: string[] = [];
  opened.page.on('console', message => message.type() === 'error' && errors.push(message.text()));
  const children = [{ type: 'Markdown', content: 'To **Rome**' }];
  await openApp('guide', appSpec({ pages: { main: { type: 'Page', children } } }));
  await opened.page.locator('strong', { hasText: 'Rome' }).waitFor();
  expect(errors).toEqual([]);
  await button('Back').click();
});

test('the switcher shows a name that an operation returns, or that the host reports later', async () => {
  const onClick = [{ type: 'operation.call', operation: 'save' }];
  const spec = appSpec({ pages: { main: { type: 'Page', children: [{ type: 'Button', label: 'Save', onClick }] } } });
  await openApp('trips', spec, ['First', 'Second']);
  await answer('runtime.runOperation', { result: null, sessionRenamed: 'Rome' });
  await button('Save').click();
  // The second click must not close the menu.
  await button('Rome').dblclick();
  await emit('session:named', { sessionId: 'Second', name: 'Oslo' });
  const names = () => opened.page.getByRole('menuitem').allInnerTexts();
  await expect.poll(names).toEqual(['New session', 'Rome', '', '', 'Oslo', '', '']);
  await opened.page.keyboard.press('Escape');
  await button('Back').click();
});

test('a late sign-in fetches the chats that were missing when the app was opened', async () => {
  const chat = { type: 'ChatPanel', agent: 'guide' };
  const agents = { guide: { mode: 'main', persona: 'Helps.' } };
  const spec = appSpec({ agents, pages: { main: { type: 'Page', children: [chat] } } });
  await openApp('chat', spec);
  await text('Ask the AI assistant anything about your data.');
  const asked = { id: '1', agentName: 'guide', role: 'user', kind: 'user-text', text: 'Where to?', status: 'done' };
  await answer('apps.open', { ...openedApp('chat', spec), initialMessages: [asked] });
  await emit('cloud:changed', { baseUrl: 'https://kivo.test', loggedIn: true, upgradeRequired: false });
  await text('Where to?');
  await emit('cloud:changed', { baseUrl: 'https://kivo.test', loggedIn: false, upgradeRequired: false });
  await button('Back').click();
});

test('an app that was updated keeps its document while it is open, but shows a new name of the user', async () => {
  const greeting = (content: string) =>
    appSpec({ pages: { main: { type: 'Page', children: [{ type: 'Text', content }] } } });
  await openApp('diary', greeting('Hello {{ runtime.viewer.name }}'));
  await text('Hello Ada');
  const updated = openedApp('diary', greeting('Welcome'));
  await answer('apps.open', { ...updated, viewer: { id: 'device', name: 'Bea', avatar: null } });
  await emit('cloud:changed', { baseUrl: 'https://kivo.test', loggedIn: false, upgradeRequired: false });
  await text('Hello Bea');
  await button('Back').click();
  // `hashchange` is fired later: a return before that changes nothing.
  await text('What would you like to build?');
  await emit('host:navigate', { route: '/app/diary' });
  await text('Welcome');
  await button('Back').click();
});

test('the arrow keys reach every session and its buttons, also after one is deleted', async () => {
  const spec = appSpec({ pages: { main: { type: 'Page', children: [] } } });
  await openApp('notes', spec, ['First', 'Second', 'Third']);
  const press = async (...keys: string[]) => {
    for (const key of keys) await opened.page.keyboard.press(key);
  };
  const item = (name: string) => opened.page.getByRole('menuitem', { name, exact: true });
  await button('First').press('Enter');
  await answer('apps.open', openedApp('notes', spec, ['First', 'Third']));
  await press('ArrowUp', 'ArrowUp', 'ArrowRight', 'ArrowRight', 'Enter');
  const confirm = opened.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' });
  await confirm.waitFor();
  // Escape closes only the question, and gives the focus back.
  await press('Escape', 'Enter');
  await confirm.press('Enter');
  await item('Second').waitFor({ state: 'detached' });
  // The keys that confirmed must not press another session's button.
  await expect.poll(() => opened.page.getByRole('menu').evaluate(each => each === document.activeElement)).toBe(true);
  await press('ArrowDown');
  await expect.poll(() => item('New session').evaluate(each => each === document.activeElement)).toBe(true);
  await press('Escape');
  await item('New session').waitFor({ state: 'detached' });
  await button('Back').click();
});

test('the result of an install is shown above the current screen, and the launchpad can open the app', async () => {
  await openApp('trips', appSpec({ pages: { main: { type: 'Page', children: [{ type: 'Text', content: 'Rome' }] } } }));
  await emit('host:install-result', { ok: false, reason: 'invalid', message: 'not a .kivoapp zip archive' });
  await text('not a .kivoapp zip archive');
  await emit('host:install-result', { ok: true, app: { id: 'notes', name: 'Notes', target: 'rarezaz' } });
  await text('"Notes" is installed.');
  await text('Rome');
  expect(await button('Open').count()).toBe(0);

  await button('Back').click();
  await answer('apps.openWindow', 'The window failed');
  await button('Open').click();
  await text('The window failed');
  expect(await calls('apps.openWindow')).toEqual([['apps.openWindow', { appId: 'notes' }]]);
  await button('Dismiss').click();
});

test('the upgrade banner uses the updater, and falls back to the download page', async () => {
  await emit('host:upgrade-required', { minHostVersion: null });
  await text('Kivo Rarezaz needs to be updated before cloud features work again.');
  await button('Update Kivo Rarezaz').click();
  expect(await calls('shell.openExternal')).toHaveLength(1);

  await emit('host:update-state', { phase: 'idle', checkedAt: null });
  await answer('updater.check', { phase: 'downloading' });
  await button('Update Kivo Rarezaz').click();
  await emit('host:update-state', { phase: 'downloading', version: '2.0.0', percent: 40 });
  expect(await button('Downloading update (40%)').isDisabled()).toBe(true);
  await emit('host:update-state', { phase: 'ready', version: '2.0.0' });
  await button('Restart to update to 2.0.0').click();
  expect(await calls('updater.install')).toHaveLength(1);

  // The updater found no newer version, but the download page may have one.
  await emit('host:update-state', { phase: 'idle', checkedAt: null });
  await answer('updater.check', { phase: 'idle', checkedAt: null });
  await button('Update Kivo Rarezaz').click();
  await expect.poll(() => calls('shell.openExternal')).toHaveLength(2);
});
