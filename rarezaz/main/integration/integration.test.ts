import sharp from 'sharp';
import { describe, expect, test, vi } from 'vitest';
import type { LoginItem } from '#rarezaz/shell/desktop-shell.ts';
import { chooseMenuItem, menuOutline } from '#test/fakes/shell/recording-shell.ts';
import { recordedHost } from '#test/support/host/recorded-host.ts';

const shortcut = (id: string, accelerator: string, scope: 'window' | 'global' = 'global') => ({
  id,
  accelerator,
  scope,
});
const item = (id: string) => ({ id, label: id, enabled: true });
const trayOf = (...ids: string[]) => ({ tray: { click: 'toggleWindow', menu: ids.map(item) } });

test('a model counts only from a window of that app, and only once', async () => {
  const { shell, integration, launchpad, open } = await recordedHost();
  const [a, b] = [await open('a'), await open('b')];
  const model = { shortcuts: [shortcut('s', 'Alt+K')], dockBadge: '' };
  for (const { page } of [launchpad.open(), b]) integration.apply(page, 'a', model);
  await b.apply({});
  expect(shell.shortcuts.size).toBe(0);

  await a.apply(model);
  const registered = shell.shortcuts.get('Alt+K');
  await a.apply(structuredClone(model));
  expect(registered).toBeDefined();
  expect(shell.shortcuts.get('Alt+K')).toBe(registered);
});

test.each([
  ['linux', 'control'],
  ['darwin', 'meta'],
] as const)('on %s, window shortcuts use %s, go to the first match and skip the page', async (platform, primary) => {
  const window = await (await recordedHost({ platform })).open('a');
  const accelerators = { broken: 'Ctrl+A+B', first: 'CmdOrCtrl+Shift+K', second: 'Shift+CmdOrCtrl+K' };
  const shortcuts = Object.entries(accelerators).map(([id, keys]) => shortcut(id, keys, 'window'));
  await window.apply({ shortcuts: [...shortcuts, shortcut('global', 'CmdOrCtrl+K')] });
  expect(window.press({ key: 'K', [primary]: true, shift: true })).toBe(false);
  expect(window.press({ key: 'k', [primary]: true })).toBe(true);
  expect(window.commands()).toEqual(['first']);
  expect(window.page.consumeUserAction()).toBe(true);
});

describe('global shortcuts', () => {
  test('go to the focused window, else the declaring one, else the first open one', async () => {
    const { shell, open } = await recordedHost();
    const [first, declaring, focused] = [await open('a'), await open('a'), await open('a')];
    await declaring.apply({ shortcuts: [shortcut('s', 'Alt+K')] });
    const press = () => {
      shell.shortcuts.get('Alt+K')?.();
      return [first, declaring, focused].map(window => window.commands().length);
    };
    expect(press()).toEqual([0, 0, 1]);
    await open('another app');
    expect(press()).toEqual([0, 1, 1]);
    declaring.isClosing = true;
    expect(press()).toEqual([1, 1, 1]);
    await Promise.all([first, declaring, focused].map(window => window.closeNow()));
    expect(shell.shortcuts.size).toBe(0);
  });

  test('bring the window to the front only if they open a page', async () => {
    const { shell, open } = await recordedHost();
    const window = await open('a');
    await window.apply({ shortcuts: [shortcut('quiet', 'Alt+Q'), shortcut('page', 'Alt+P')], showsWindow: ['page'] });
    window.hide();
    shell.shortcuts.get('Alt+Q')?.();
    expect(window.isVisible).toBe(false);
    shell.shortcuts.get('Alt+P')?.();
    expect([window.isVisible, window.isFocused, window.commands()]).toEqual([true, true, ['quiet', 'page']]);
  });

  test('never take the keys that type text in other programs', async () => {
    const { shell, open, warn } = await recordedHost();
    const accelerators = ['A', 'Shift+7', 'Space', 'F9', 'CmdOrCtrl+A'];
    await (await open('a')).apply({ shortcuts: accelerators.map(keys => shortcut('s', keys)) });
    expect([...shell.shortcuts.keys()]).toEqual(['F9', 'CmdOrCtrl+A']);
    expect(warn).toHaveBeenCalledTimes(3);
  });

  test('that are refused are logged, and never released on behalf of their holder', async () => {
    const { shell, open, warn } = await recordedHost();
    const [holder, late] = [await open('a'), await open('b')];
    await holder.apply({ shortcuts: [shortcut('s', 'Alt+K')] });
    vi.spyOn(shell.globalShortcuts ?? expect.unreachable(), 'register').mockRejectedValueOnce(new Error('no such key'));
    await late.apply({ shortcuts: ['Alt+Nope', 'Alt+K', 'Alt+L'].map(keys => shortcut('s', keys)) });
    expect([...shell.shortcuts.keys()]).toEqual(['Alt+K', 'Alt+L']);
    expect(warn.mock.calls).toEqual([
      ['[desktop] global shortcut Alt+Nope rejected:', 'no such key'],
      ['[desktop] global shortcut Alt+K is held by another app'],
    ]);
    await late.closeNow();
    expect([...shell.shortcuts.keys()]).toEqual(['Alt+K']);
  });

  test('do not leak when model updates overlap', async () => {
    const { shell, open } = await recordedHost();
    const window = await open('a');
    await Promise.all(['Alt+1', 'Alt+2'].map(keys => window.apply({ shortcuts: [shortcut('s', keys)] })));
    expect([...shell.shortcuts.keys()]).toEqual(['Alt+2']);
  });
});

describe('the tray', () => {
  test('is created once, follows the newest model, and outlives the window that declared it', async () => {
    const { shell, open } = await recordedHost();
    const [first, second] = [await open('a'), await open('a')];
    const menu = [item('new'), { separator: true }, { label: 'No actions', enabled: true }] as const;
    await Promise.all([first.apply(trayOf('old')), second.apply({ tray: { click: 'toggleWindow', menu } })]);
    const [icon] = shell.trayIcons;
    expect(shell.trayIcons).toMatchObject([{ tooltip: 'Notes', image: { width: 18, isTemplate: true } }]);
    expect(menuOutline(icon?.menu)).toEqual(['new', '-', '(No actions)']);

    chooseMenuItem(icon?.menu, 'new');
    expect([first.commands(), second.commands()]).toEqual([[], ['new']]);
    await second.closeNow();
    chooseMenuItem(icon?.menu, 'new');
    expect(first.commands()).toEqual(['new']);

    await first.apply(trayOf());
    expect(icon).toMatchObject({ menu: undefined, isDestroyed: false });
    await first.apply({});
    expect(icon?.isDestroyed).toBe(true);
  });

  test('is not created when it is withdrawn, or its window closes, while the image is read', async () => {
    const { shell, open } = await recordedHost();
    const [a, b] = [await open('a'), await open('b')];
    const tray = { click: 'toggleWindow', icon: 'missing.png' };
    await Promise.all([a.apply({ tray }), a.apply({}), b.apply({ tray }), b.closeNow()]);
    expect(shell.trayIcons).toEqual([]);
  });

  test('toggles the window on a click, unless the current model has a command for it', async () => {
    const { shell, open } = await recordedHost();
    const window = await open('a');
    await window.apply(trayOf());
    const click = () => {
      shell.trayIcons[0]?.emit('click');
      return [window.isVisible, window.isFocused];
    };
    expect([click(), click()]).toEqual([
      [false, false],
      [true, true],
    ]);
    await open('covers it');
    expect(click()).toEqual([true, true]);
    await window.apply({ tray: { click: 'tray:click' } });
    expect([click(), window.commands()]).toEqual([[true, true], ['tray:click']]);
  });

  test("shows the app's asset, or the default image when that is unreadable", async () => {
    const { shell, install, open, warn } = await recordedHost();
    const grey = sharp({ create: { width: 64, height: 64, channels: 3, background: '#808080' } }).toColourspace('b-w');
    const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"><rect width="9" height="9"/></svg>');
    for (const [appId, bytes] of Object.entries({ good: await grey.png().toBuffer(), bad: drawing })) {
      await install(appId, {}, [{ name: 'tray.png', bytes, mimeType: 'image/png' }]);
      const count = shell.trayIcons.length;
      await (await open(appId)).apply({ tray: { click: 'toggleWindow', icon: 'tray.png' } });
      await expect.poll(() => shell.trayIcons.length).toBe(count + 1);
    }
    const [good, bad] = shell.trayIcons.map(({ image }) => image);
    expect([good?.pixels.length, ...(good?.pixels.subarray(0, 4) ?? [])]).toEqual([18 * 18 * 4, 128, 128, 128, 255]);
    expect([bad?.isTemplate, bad?.pixels.filter(Boolean).length]).toEqual([true, 112]);
    expect(warn).toHaveBeenCalledExactlyOnceWith('[desktop] tray icon asset unreadable:', expect.any(String));
  });
});

test.each([
  ['darwin', ['3', '5', '99+', '5']],
  ['linux', []],
] as const)('the dock badge on %s sums the largest count of each app', async (platform, badges) => {
  const { shell, open } = await recordedHost({ platform });
  for (const dockBadge of ['3', '5', '4', 'abc', '2.5']) await (await open('a')).apply({ dockBadge });
  const other = await open('b');
  await other.apply({ dockBadge: '95' });
  await other.closeNow();
  expect(shell.badges).toEqual(badges);
});

test('the login item stays while any app wants it, and goes with the last one', async () => {
  const { shell, apps, open, warn } = await recordedHost();
  const [a, b] = [await open('a'), await open('b')];
  vi.spyOn(shell.loginItem as LoginItem, 'set').mockRejectedValueOnce(new Error('read-only'));
  await a.apply({ launchAtLogin: true });
  expect(warn).toHaveBeenCalledWith('[desktop] login item:', 'read-only');
  expect(apps.launchAtLoginApps()).toEqual(['a']);

  await b.apply({ launchAtLogin: true });
  await b.apply({});
  await a.apply({ launchAtLogin: false });
  expect(shell.loginArgs).toEqual(['--hidden']);
  await apps.remove('b');
  await expect.poll(() => shell.loginArgs).toBeUndefined();
});

test('removing an app, or quitting, clears its tray and shortcuts for good', async () => {
  const { shell, apps, integration, open } = await recordedHost();
  const [removed, running] = [await open('a'), await open('b')];
  await removed.apply({ ...trayOf(), shortcuts: [shortcut('s', 'Alt+A')] });
  await running.apply({ ...trayOf(), shortcuts: [shortcut('s', 'Alt+B')] });
  const state = () => [shell.trayIcons.map(icon => icon.isDestroyed), [...shell.shortcuts.keys()]];

  await apps.remove('a');
  // The window is still closing and can publish once more.
  await removed.apply({ ...trayOf('late'), shortcuts: [shortcut('s', 'Alt+C')] });
  expect(removed.isDestroyed).toBe(true);
  expect(state()).toEqual([[true, false], ['Alt+B']]);
  integration.dispose();
  expect(state()).toEqual([[true, true], []]);
});
