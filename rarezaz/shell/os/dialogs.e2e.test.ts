import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { headlessShell } from '#test/support/host/headless-shell.ts';
import { isInstalled } from '#test/support/host/is-installed.ts';
import { DESKTOP_PROGRAMS, openVirtualDesktop, type VirtualDesktop } from '#test/support/host/virtual-desktop.ts';

const replaceQuestion = { message: 'Replace it?', buttons: ['No', 'Yes'] };

describe.skipIf(!isInstalled(...DESKTOP_PROGRAMS, 'yad'))('without a portal and zenity, yad shows', () => {
  let desktop: VirtualDesktop;
  let host: ReturnType<typeof headlessShell>;
  beforeAll(async () => {
    desktop = await openVirtualDesktop();
    host = headlessShell({ 'index.html': '' });
    await host.shell.whenReady();
    // Hides a zenity that this machine may have.
    const folder = join(desktop.home, 'bin');
    mkdirSync(folder);
    for (const name of ['yad', 'xdotool', 'locale']) symlinkSync(await desktop.run('which', name), join(folder, name));
    vi.stubEnv('PATH', folder);
  });
  afterAll(async () => {
    await host.close();
    await desktop.close();
  });

  async function answer<Result>(dialog: Promise<Result>, title: string, ...keys: string[]): Promise<Result> {
    await desktop.activate(title);
    await desktop.xdotool('key', ...keys);
    return dialog;
  }

  test('file dialogs', async () => {
    const defaultPath = join(desktop.home, 'Grüße.txt');
    const filters = [{ name: 'Texts', extensions: ['txt'] }];
    const save = host.shell.showSaveDialog({ title: 'Save', defaultPath, filters, replaceQuestion });
    expect(await answer(save, 'Save', 'alt+o')).toBe(defaultPath);
    expect(await answer(host.shell.showOpenDialog({ select: 'files' }), 'Test Host', 'Escape')).toEqual([]);
  });

  test('a save dialog that asks before it replaces a file, and only then', async () => {
    const defaultPath = desktop.write('plan.txt', 'old');
    const save = () => host.shell.showSaveDialog({ title: 'Save', defaultPath, replaceQuestion });
    expect(await answer(save(), 'Save', 'alt+c')).toBeUndefined();
    expect(await answer(save(), 'Save', 'Escape')).toBeUndefined();
    const saved = save();
    // The question has the dialog's title, but is narrower.
    const isQuestion = async () => {
      const [id = ''] = await desktop.findWindows('--name', '^Save$');
      return (await desktop.xdotool('getwindowgeometry', id).catch(() => '')).includes('440x');
    };
    // "No" leads back to the dialog.
    for (const keys of [['Return'], ['Tab', 'Return']]) {
      await expect.poll(isQuestion).toBe(false);
      await answer(Promise.resolve(), 'Save', 'alt+o');
      await expect.poll(isQuestion).toBe(true);
      await answer(Promise.resolve(), 'Save', ...keys);
    }
    expect(await saved).toBe(defaultPath);
  });

  test('a file dialog that closes with its window', async () => {
    const parent = host.shell.createWindow({ title: 'Parent', width: 600, height: 400 });
    const opened = host.shell.showOpenDialog({ title: 'Open', select: 'file', parent });
    await desktop.activate('Open');
    parent.close();
    expect(await opened).toEqual([]);
    // The dialog's program may still be ending.
    await expect.poll(() => desktop.findWindows('--name', '^Open$')).toEqual([]);
  });

  test.each([
    [['Tab', 'space'], 1],
    [['Escape'], 2],
  ])('a message box that answers %j with button %i', async (keys, button) => {
    const box = { kind: 'question', message: 'Now?', buttons: ['Now', 'Later', 'Never'], cancelButton: 2 } as const;
    expect(await answer(host.shell.showMessageBox(box), 'Test Host', ...keys)).toBe(button);
  });
});
