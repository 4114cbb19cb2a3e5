import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { isInstalled } from '#test/support/host/is-installed.ts';
import { DESKTOP_PROGRAMS, openVirtualDesktop, type VirtualDesktop } from '#test/support/host/virtual-desktop.ts';
import { X11GlobalShortcuts } from './global-shortcuts.ts';

describe.skipIf(!isInstalled(...DESKTOP_PROGRAMS))('global shortcuts', () => {
  let desktop: VirtualDesktop;
  beforeAll(async () => {
    desktop = await openVirtualDesktop();
  });
  afterAll(() => desktop.close());

  test('fire for exactly their keys, whatever the lock keys are', async () => {
    const shortcuts = new X11GlobalShortcuts();
    const fired: string[] = [];
    for (const accelerator of ['CmdOrCtrl+Shift+K', 'Super+F9', 'Ctrl+Plus', 'Ctrl+Space']) {
      expect(await shortcuts.register(accelerator, () => fired.push(accelerator))).toBe(true);
    }
    await desktop.xdotool(
      'key',
      'ctrl+k',
      'ctrl+shift+k',
      'Num_Lock',
      'super+F9',
      'ctrl+plus',
      'Caps_Lock',
      'ctrl+space',
    );
    await expect.poll(() => fired).toEqual(['CmdOrCtrl+Shift+K', 'Super+F9', 'Ctrl+Plus', 'Ctrl+Space']);
    shortcuts.unregisterAll();
  });

  test('are refused while this or another program holds the keys', async () => {
    const [holder, other] = [new X11GlobalShortcuts(), new X11GlobalShortcuts()];
    const pressed = vi.fn();
    expect(await holder.register('Ctrl+Alt+J', () => {})).toBe(true);
    expect(await holder.register('Alt+Control+j', () => {})).toBe(false);
    expect(await other.register('Ctrl+Alt+J', pressed)).toBe(false);
    holder.unregister('Ctrl+Alt+J');
    await expect.poll(() => other.register('Ctrl+Alt+J', pressed)).toBe(true);
    await desktop.xdotool('key', 'ctrl+alt+j');
    await vi.waitFor(() => expect(pressed).toHaveBeenCalledOnce());
  });

  test.each(['Ctrl+Shift', 'Ctrl+constructor', 'Ctrl+F24'])('reject %s', async accelerator => {
    await expect(new X11GlobalShortcuts().register(accelerator, () => {})).rejects.toThrow('key');
  });
});
