import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import type { RecordingWindow } from '#test/fakes/shell/recording-window.ts';
import { addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { deviceViewer } from '#test/support/data/viewers.ts';
import { AppSessions } from '../apps/app-sessions.ts';
import { AppStore } from '../apps/app-store.ts';
import { AppWindows } from './app-windows.ts';
import { Launchpad } from './launchpad.ts';
import { PageAccess } from './page-access.ts';

let data: ReturnType<typeof openPlatformData>;
let shell: RecordingShell;
let apps: AppStore;
let sessions: AppSessions;
let windows: AppWindows;

beforeEach(async () => {
  data = openPlatformData();
  await addUser('ada');
  const viewer = deviceViewer('ada');
  shell = new RecordingShell();
  await shell.whenReady();
  apps = new AppStore({ dataDir: data.folder, viewer });
  sessions = new AppSessions({ viewer }, apps);
  const access = new PageAccess();
  const linkRule = { onLink() {} };
  windows = new AppWindows({ shell, apps, sessions, access, linkRule, cloudUrl: 'https://kivo.invalid' });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  data.close();
});

async function install(rarezaz: object = {}, id = 'a:1') {
  const meta = { id, name: 'Notes', target: 'rarezaz', rarezaz };
  expect(await apps.installSpec({ spec: appSpec({ meta }), source: 'local' })).toMatchObject({ ok: true });
}
const open = async (id = 'a:1', sessionId?: string) => (await windows.open(id, sessionId)) as RecordingWindow;
/** Uses a later timestamp: sessions created in the same millisecond have no defined order. */
async function newSession() {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1000 });
  await windows.newSession('a:1');
}
const routeOf = (session: { id: string }, id = 'a:1') => `/app/${encodeURIComponent(id)}/s/${session.id}`;

test('an app reuses its window and navigates it to the requested session', async () => {
  await install({ window: { initial: { w: 900, h: 600 }, titleBar: 'overlay' } });
  const opened = vi.fn();
  windows.on('opened', opened);
  const window = await open();
  const [first] = await sessions.listSessions('a:1');
  expect(window.options).toMatchObject({
    query: { standalone: '1' },
    route: routeOf(first as { id: string }),
    title: 'Notes',
    width: 900,
    height: 600,
    titleBar: 'hidden',
  });
  expect(opened).toHaveBeenCalledExactlyOnceWith({ window, appId: 'a:1', sessionId: first?.id, mode: 'switcher' });

  window.isMinimized = true;
  expect(await open()).toBe(window);
  expect([window.isMinimized, window.isFocused, window.page.received]).toEqual([false, true, []]);

  await newSession();
  const [newest] = await sessions.listSessions('a:1');
  expect(newest).not.toEqual(first);
  const route = routeOf(newest as { id: string });
  expect(window.page.received).toEqual([{ event: 'host:navigate', payload: { route } }]);
  expect([shell.opened.length, windows.isAppWindow(window.page.id)]).toEqual([1, true]);
});

test('concurrent opens share one window', async () => {
  await install();
  const opened = await Promise.all([open(), open(), open()]);
  expect(new Set(opened).size).toBe(1);
});

test('an app that the user has just closed opens anew, and loads its session once the last window has saved', async () => {
  await install();
  const first = await open();
  first.isClosing = true;
  const second = await open();
  second.isClosing = true;
  const third = await open();
  expect(shell.opened).toEqual([first, second, third]);
  const loaded = vi.fn();
  const loading = windows.untilSaved(third.page).then(loaded);
  for (const closing of [second, first]) {
    await setImmediate();
    expect(loaded).not.toHaveBeenCalled();
    closing.close();
  }
  await loading;
});

test('documents mode opens a window per session; a multi-instance app opens one per call', async () => {
  await install({ sessions: 'documents' });
  const first = await open();
  await newSession();
  expect([await open('a:1'), shell.opened.length]).toEqual([shell.opened[1], 2]);
  expect(await open('a:1', (await sessions.listSessions('a:1'))[1]?.id)).toBe(first);

  await install({ singleInstance: false }, 'b');
  const session = (await sessions.createSession('b')).id;
  expect(await open('b', session)).not.toBe(await open('b', session));
  expect(shell.opened.flatMap(({ page }) => page.received)).toEqual([]);
  expect(windows.runningAppIds()).toEqual(['a:1', 'b']);
  windows.closeAll('a:1');
  expect(windows.runningAppIds()).toEqual(['b']);
  await vi.waitFor(() => expect(shell.allWindows.length).toBe(2));
});

test('restores the saved bounds unless the app declines', async () => {
  await install({ window: { initial: { w: 900, h: 600 } } });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const write = vi.spyOn(apps, 'setWindowBounds');
  const window = await open();
  const bounds = { x: 10, y: 20, width: 500, height: 400 };
  for (const x of [1, 5, 10]) window.moveTo({ ...bounds, x });
  vi.advanceTimersByTime(400);
  expect(write).toHaveBeenCalledExactlyOnceWith('a:1', bounds);
  window.moveTo({ ...bounds, x: 90 });
  window.isMinimized = true;
  vi.advanceTimersByTime(400);
  expect(apps.windowBounds('a:1')).toEqual(bounds);

  // As moved by the user, then by the window manager.
  window.isMinimized = false;
  bounds.x = 30;
  window.moveTo({ ...bounds });
  window.hide();
  window.moveTo({ ...bounds, y: 0 });
  vi.advanceTimersByTime(400);
  expect(apps.windowBounds('a:1')).toEqual(bounds);

  const reopen = async () => {
    windows.closeAll('a:1');
    return (await open()).options;
  };
  expect(await reopen()).toMatchObject(bounds);
  // As rounded by a window manager.
  shell.opened.at(-1)?.moveTo({ ...bounds, height: 402 });
  vi.advanceTimersByTime(400);
  expect(apps.windowBounds('a:1')).toEqual(bounds);

  await install({ window: { remember: false } });
  apps.setWindowBounds('a:1', bounds);
  expect(await reopen()).toMatchObject({ width: 1000, height: 700 });
  expect(await reopen()).not.toHaveProperty('x');
});

test('a second window of an app opens in the same size, but not on top of the first one', async () => {
  await install({ singleInstance: false });
  const bounds = { x: 10, y: 20, width: 500, height: 400 };
  apps.setWindowBounds('a:1', bounds);
  expect((await open()).options).toMatchObject(bounds);
  const { options } = await open();
  expect(options).toMatchObject({ width: 500, height: 400 });
  expect(options).not.toHaveProperty('x');
});

test('the launchpad opens where it was, not where an app was', async () => {
  await install();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const file = join(data.folder, 'launchpad.json');
  const openLaunchpad = () => new Launchpad(shell, { onLink() {} }, file, () => {}).open() as RecordingWindow;
  const first = openLaunchpad();
  expect(first.options).toMatchObject({ width: 1200, height: 800 });
  const bounds = { x: 10, y: 20, width: 800, height: 500 };
  first.moveTo(bounds);
  (await open()).moveTo({ ...bounds, x: 300 });
  vi.advanceTimersByTime(400);
  expect(openLaunchpad().options).toMatchObject(bounds);
  writeFileSync(file, '{"x": "left"}');
  expect(openLaunchpad().options).toMatchObject({ width: 1200, height: 800 });
});

test('failing to save the bounds is not fatal', async () => {
  await install();
  const log = vi.spyOn(console, 'error').mockReturnValue();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(apps, 'setWindowBounds').mockImplementation(() => {
    throw new Error('no space left on device');
  });
  (await open()).moveTo({ x: 1, y: 2, width: 300, height: 300 });
  await vi.advanceTimersByTimeAsync(400);
  expect(log).toHaveBeenCalledExactlyOnceWith(expect.any(String), new Error('no space left on device'));
});

test('web apps open in the browser, and unknown apps are refused', async () => {
  await expect(open()).rejects.toThrow('app is not installed');
  await apps.installSpec({ spec: appSpec({ meta: { id: 'w/1', name: 'Web' } }), source: 'local' });
  await expect(open('w/1')).rejects.toThrow('web apps run in the browser');
  expect(shell.openedExternally).toEqual(['https://kivo.invalid/apps/w%2F1']);
  expect(shell.opened).toEqual([]);
});

test('a window is old from a change of its document until its page is loaded again', async () => {
  const isOld = () => [windows.hasOldWindow('a:1'), windows.reusesOldWindow('a:1')];
  await install();
  const window = await open();
  await install();
  expect(isOld()).toEqual([false, false]);
  await install({ singleInstance: false });
  expect(isOld()).toEqual([true, true]);
  window.emit('loaded');
  expect(isOld()).toEqual([false, false]);
  window.close();
  await open();
  await install();
  expect(isOld()).toEqual([true, false]);
});
