import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { chooseMenuItem, menuItem, menuOutline } from '#test/fakes/shell/recording-shell.ts';
import { appSpec } from '#test/support/data/platform-data.ts';
import { recordedHost } from '#test/support/host/recorded-host.ts';
import { buildAppWindowMenu } from './app-window-menu.ts';

const menuBar = (...labels: string[]) =>
  labels.map((label, index) => ({ label, items: [{ id: `menu:${index}.0`, label: 'Own', enabled: true }] }));
const sessions = (count: number): SessionSummary[] =>
  Array.from({ length: count }, (_, n) => ({ id: `session${n}-id`, name: n === 0 ? null : `#${n}`, createdAt: '' }));
const source = { appId: 'a', sessionId: 'session1-id', mode: 'switcher', sessions: sessions(2), send() {} } as const;
const emptyModel = { shortcuts: [], dockBadge: '' };
const plain = ['minimize', 'zoom', '-', 'Kivo Rarezaz'];
const withSessions = [...plain, '-', 'session0', '#1'];

test.each([
  ['no model yet', undefined, ['New Session', '-', 'quit'], plain],
  ['no declared mode', {}, ['New Session', '-', 'quit'], withSessions],
  ['sidebar', { sessions: 'sidebar' }, ['New Session', '-', 'quit'], plain],
  ['documents', { sessions: 'documents' }, ['New', 'Open Recent', '-', 'quit'], withSessions],
  ['hidden', { sessions: 'hidden' }, ['quit'], plain],
] as const)('the File and Window menus: %s', async (_name, model, file, window) => {
  const { context } = await recordedHost();
  const menu = buildAppWindowMenu(context, { ...source, model: model && { ...emptyModel, ...model } });
  expect([menuOutline(menu, 'File'), menuOutline(menu, 'window')]).toEqual([file, window]);
});

test('the window of an app with one session has no New Session, before and after its first model', async () => {
  const { shell, context, open } = await recordedHost();
  const spec = appSpec({ meta: { id: 'one', name: 'One', target: 'rarezaz' }, session: { mode: 'single' } });
  await context.apps.installSpec({ spec, source: 'local' });
  const window = await open('one');
  const fileMenu = () => menuOutline(shell.windowMenus.get(window), 'File');
  await expect.poll(fileMenu).toEqual(['quit']);
  await window.apply({ menuBar: menuBar('File') });
  expect(fileMenu()).toEqual(['Own', '-', 'quit']);
});

test.each([
  ['CmdOrCtrl+N', undefined],
  ['control+n', undefined],
  ['Ctrl+Shift+N', 'CmdOrCtrl+N'],
])("when an app's menu item has the accelerator %s, New Session has %s", async (accelerator, expected) => {
  const { context } = await recordedHost();
  const items = [{ id: 'menu:0.0', label: 'New note', accelerator, enabled: true }];
  const model = { ...emptyModel, menuBar: [{ label: 'Note', items }] };
  const item = menuItem(buildAppWindowMenu(context, { ...source, model }), 'File', 'New Session');
  expect(item.type === 'item' && item.accelerator).toBe(expected);
});

test('the 20 newest sessions are listed, and choosing one opens it', async () => {
  const { context, windows } = await recordedHost();
  const build = (count: number) =>
    buildAppWindowMenu(context, {
      ...source,
      sessions: sessions(count),
      model: { ...emptyModel, sessions: 'documents' },
    });
  expect(menuOutline(build(0), 'File', 'Open Recent')).toEqual(['(No recent sessions)']);
  const menu = build(25);
  expect(menuOutline(menu, 'File', 'Open Recent').at(-1)).toBe('#19');
  expect(['#1', '#2'].map(label => menuItem(menu, 'window', label))).toMatchObject([
    { checked: true },
    { checked: false },
  ]);
  const open = vi.spyOn(windows, 'open').mockResolvedValue(undefined as never);
  chooseMenuItem(menu, 'window', '#2');
  expect(open).toHaveBeenCalledExactlyOnceWith('a', 'session2-id');
});

test.each([
  ['en', ['Tools', ' FILE ', 'File'], [' FILE ', 'edit', 'Tools', 'File']],
  ['ja', ['Tools', 'file'], ['file', 'edit', 'Tools']],
  ['ja', ['ファイル'], ['ファイル', 'edit']],
  ['en', ['ファイル'], ['File', 'edit', 'ファイル']],
])('in %s, the app menus %j become %j', async (language, labels, expected) => {
  const { context } = await recordedHost({ languages: [language] });
  const menu = buildAppWindowMenu(context, { ...source, model: { ...emptyModel, menuBar: menuBar(...labels) } });
  expect(menuOutline(menu)).toEqual([...expected, 'window', 'help']);
});

test("off macOS each window has its own menu, whose commands go to that window's page", async () => {
  const { shell, open, sessions: store } = await recordedHost();
  vi.spyOn(store, 'listSessions').mockRejectedValue(new Error('database is locked'));
  const [unfocused, focused] = [await open('a'), await open('a')];
  await unfocused.apply({ menuBar: menuBar('File') });
  const menu = shell.windowMenus.get(unfocused);
  expect(menuOutline(menu, 'File')).toEqual(['Own', '-', 'New Session', '-', 'quit']);
  expect(menuOutline(shell.windowMenus.get(focused), 'help')).toEqual(['Check for Updates…', '(Kivo Rarezaz 1.0.0)']);
  chooseMenuItem(menu, 'File', 'Own');
  expect([unfocused.commands(), focused.commands(), shell.applicationMenus]).toEqual([['menu:0.0'], [], []]);
});

test('on macOS the application menu follows the focus, even when an earlier menu is slow', async () => {
  const { shell, open, launchpad, sessions: store } = await recordedHost({ platform: 'darwin' });
  const current = () => menuOutline(shell.applicationMenus.at(-1));
  const [slow, quick] = [await open('a'), await open('b')];
  await quick.apply({ menuBar: menuBar('Quick') });
  await slow.apply({ menuBar: menuBar('Slow') });
  expect(current()).toEqual(['Kivo Rarezaz', 'File', 'edit', 'Quick', 'window', 'help']);

  const late = Promise.withResolvers<SessionSummary[]>();
  vi.spyOn(store, 'listSessions').mockReturnValueOnce(late.promise);
  slow.focus();
  quick.focus();
  await setImmediate();
  late.resolve([]);
  await setImmediate();
  expect(current()).toContain('Quick');

  await quick.closeNow();
  expect(current()).toContain('View');
  const home = launchpad.open();
  slow.focus();
  await expect.poll(current).toContain('Slow');
  home.focus();
  expect(current()).toContain('View');
});
