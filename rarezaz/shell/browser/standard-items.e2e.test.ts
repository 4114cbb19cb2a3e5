import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { type HeadlessShell, headlessShell } from '#test/support/host/headless-shell.ts';
import { isInstalled } from '#test/support/host/is-installed.ts';
import { DESKTOP_PROGRAMS, openVirtualDesktop, type VirtualDesktop } from '#test/support/host/virtual-desktop.ts';
import type { WindowItem } from '../desktop-shell.ts';
import type { BrowserWindow } from './browser-window.ts';

// The last test closes the window.
describe.skipIf(!isInstalled(...DESKTOP_PROGRAMS))('the standard menu items', { shuffle: false }, () => {
  let desktop: VirtualDesktop;
  let host: HeadlessShell;
  let window: BrowserWindow;
  const open = (title: string) => host.shell.createWindow({ title, width: 600, height: 400 });
  const run = (script: string) => window.page.executeScript(script);

  beforeAll(async () => {
    desktop = await openVirtualDesktop();
    host = headlessShell({ 'index.html': '<!doctype html><title></title>' }, { isHeadless: false });
    await host.shell.whenReady();
    window = open('Menus');
    // Placing may resize the window, which closes a menu.
    await vi.waitFor(() => expect(window.isPlaced).toBe(true));
  });
  afterAll(async () => {
    await host?.close();
    await desktop?.close();
  });

  async function choose(role: WindowItem): Promise<void> {
    host.shell.menus.setApplicationMenu([{ type: 'submenu', label: 'View', items: [{ type: 'standard', role }] }]);
    // Chromium drops keys until the first paint.
    await window.hasPainted;
    using closed = vi.spyOn(window.menus, 'onMenuClosed');
    // A late resize or blur from the previous step dismisses the menu, as it should.
    while (closed.mock.lastCall?.[0].choice === undefined) {
      closed.mockClear();
      await desktop.activate('Menus');
      await expect.poll(() => run('document.hasFocus()')).toBe(true);
      await desktop.xdotool('key', 'F10');
      const isOpen = () => run('document.activeElement.localName === "kivo-menus"');
      await expect.poll(async () => (await isOpen()) || closed.mock.calls.length > 0).toBe(true);
      await desktop.xdotool('key', 'Return');
      await vi.waitFor(() => expect(closed).toHaveBeenCalled());
    }
  }

  test('zoom the page', async () => {
    for (const [role, percent] of [
      ['zoomIn', 110],
      ['actualSize', 100],
      ['zoomOut', 90],
      ['actualSize', 100],
    ] as const) {
      await choose(role);
      await expect.poll(() => run('Math.round(devicePixelRatio * 100)')).toBe(percent);
    }
  });

  test.each(['toggleFullScreen', 'zoom'] as const)('%s fills the screen and restores the window', async role => {
    const frameWidth = async () =>
      Number(/(\d+)x/.exec(await desktop.xdotool('getwindowgeometry', window.frameId ?? 0))?.[1]);
    const widths = async () => [await frameWidth(), await run('innerWidth'), window.bounds.width];
    for (const width of [1600, 600]) {
      await vi.waitFor(async () => {
        // Chromium leaves full screen by itself if it can't draw its notice about F11 within 1.5 s, as on a busy machine.
        if (window.bounds.width !== width) await choose(role);
        await expect.poll(widths, { timeout: 10_000 }).toEqual([width, width, width]);
      });
    }
  });

  test('open and close DevTools, whose window shows no URL and is not mistaken for the next one', async () => {
    const devTools = () => desktop.findWindows('--name', '^DevTools');
    await choose('toggleDeveloperTools');
    await expect.poll(devTools).toHaveLength(1);
    const next = open('Next');
    await expect.poll(() => String(next.frameId)).toBe(await desktop.activate('Next'));
    // DevTools sets its title when it has loaded, for which there is no event.
    await delay(3000);
    expect(await desktop.findWindows('--name', 'localhost')).toEqual([]);
    // Not through the menu, which closes when DevTools finishes loading and takes the focus once more.
    window.toggleDevTools();
    await expect.poll(devTools).toEqual([]);
  });

  test('minimize and close the window', async () => {
    await choose('minimize');
    await expect.poll(() => desktop.findWindows('--name', '^Menus$')).toEqual([]);
    // Restored as from the taskbar, it must take keys again.
    await desktop.xdotool('windowactivate', window.frameId ?? 0);
    await choose('closeWindow');
    await expect.poll(() => window.isDestroyed).toBe(true);
  });
});
