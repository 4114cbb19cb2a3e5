import sharp from 'sharp';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { type HeadlessShell, headlessShell } from '#test/support/host/headless-shell.ts';
import type { Menu, PlainMenu, PlainMenuItem, WindowOptions } from '../desktop-shell.ts';

const PAGE = `<!doctype html><title>Menus</title><style>html, body { height: 100%; margin: 0 }</style>
  <input value="hello"><p>some text</p><div id="overlay" style="position: fixed; inset: 0; z-index: -1"></div>
  <dialog><button>OK</button></dialog>`;

let host: HeadlessShell;
beforeAll(async () => {
  host = headlessShell({ 'index.html': PAGE });
  await host.shell.whenReady();
});
afterAll(() => host.close());

interface AccessibleNode {
  readonly role?: { readonly value: string };
  readonly name?: { readonly value: string };
  readonly backendDOMNodeId: number;
  readonly properties?: readonly { readonly name: string; readonly value: { readonly value?: unknown } }[];
}

const CTRL = 2;

/** A window that is observed through its accessibility tree, and operated with real input events. */
async function openWindow(
  build: (item: (label: string, more?: object) => PlainMenuItem) => Menu,
  options?: Partial<WindowOptions>,
) {
  const chosen: string[] = [];
  const item = (label: string, more = {}): PlainMenuItem => ({
    type: 'item',
    label,
    click: () => chosen.push(label),
    ...more,
  });
  const window = host.shell.createWindow({ title: 'Menus', width: 600, height: 500, ...options });
  host.shell.menus.setWindowMenu(window, build(item));
  onTestFinished(() => window.close());
  const session = await window.session;
  const run = (script: string) => window.page.executeScript(script);
  await run('0');

  const nodes = async () => {
    const tree = await session.send<{ nodes: AccessibleNode[] }>('Accessibility.getFullAXTree');
    return tree.nodes.filter(({ role }) => role?.value.startsWith('menu'));
  };
  const state = (node: AccessibleNode | undefined) =>
    Object.fromEntries(node?.properties?.map(({ name, value }) => [name, value.value]) ?? []);
  const find = (label: string) =>
    vi.waitFor(async () => {
      const node = (await nodes()).find(
        ({ role, name }) => role?.value.startsWith('menuitem') && name?.value === label,
      );
      if (!node) throw new Error(`no menu item "${label}"`);
      const { quads } = await session.send<{ quads: number[][] }>('DOM.getContentQuads', {
        backendNodeId: node.backendDOMNodeId,
      });
      const [x = 0, y = 0] = quads[0] ?? [];
      return { role: node.role?.value, ...state(node), at: { x: x + 10, y: y + 10 } };
    });
  const mouse = (type: string, at: object, button = 'left', more: object = {}) =>
    session.send('Input.dispatchMouseEvent', {
      type,
      ...at,
      ...more,
      button: type === 'mouseMoved' ? 'none' : button,
      clickCount: 1,
    });
  const clickAt = async (at: object, button?: string) => {
    for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) await mouse(type, at, button);
  };
  const press = (key: string, modifiers = 0) =>
    session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, modifiers });
  return {
    ...{ window, session, chosen, item, run, find, mouse, clickAt, press },
    openMenus: async () => (await nodes()).filter(({ role }) => role?.value === 'menu').map(({ name }) => name?.value),
    focused: async () => (await nodes()).find(node => state(node).focused)?.name?.value,
    hover: async (label: string) => mouse('mouseMoved', (await find(label)).at),
    async click(...labels: string[]) {
      for (const label of labels) await clickAt((await find(label)).at);
    },
  };
}

const submenu = (label: string, ...items: Menu) => ({ type: 'submenu', label, items }) as const;

test('the bar takes its own strip of the window, also after a reload, unless it is hidden', async () => {
  const layout = `[document.body, overlay].map(each => each.getBoundingClientRect()).map(box => [box.top, innerHeight - box.bottom]).join()`;
  const { run, click } = await openWindow(() => [submenu('View', { type: 'standard', role: 'reload' })]);
  await expect.poll(() => run(layout)).toBe('28,0,28,0');
  await run('window.isOld = true');
  await click('View', 'reload');
  await expect.poll(() => run(`window.isOld ?? ${layout}`)).toBe('28,0,28,0');

  const bare = await openWindow(() => [submenu('View')], { menuBarHidden: true });
  expect(await bare.run(layout)).toBe('0,0,0,0');
});

test('the keyboard reaches every enabled item, and the page receives no key events', async () => {
  const { session, run, press, focused, openMenus, chosen } = await openWindow(item => [
    submenu(
      'File',
      item('Off', { enabled: false }),
      item('New'),
      { type: 'separator' },
      submenu('Recent', item('One'), item('Two')),
    ),
    submenu('Tools', item('Alpha'), item('Beta'), item('Gamma')),
  ]);
  await run(`document.querySelector('input').focus()`);
  await press('F10');
  await expect.poll(focused).toBe('New');
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'F10', autoRepeat: true });
  await run(`window.received = []; document.addEventListener('keydown', event => received.push(event.key), true)`);
  const steps = [
    ['ArrowDown', 'Recent'],
    ['ArrowRight', 'One'],
    ['ArrowUp', 'Two'],
    ['Escape', 'Recent'],
    ['ArrowDown', 'New'],
    ['ArrowLeft', 'Alpha'],
    ['End', 'Gamma'],
    ['b', 'Beta'],
  ];
  for (const [key = '', label] of steps) {
    await press(key);
    await expect.poll(focused, { message: key }).toBe(label);
  }
  await press('Enter');
  await expect.poll(() => chosen).toEqual(['Beta']);
  expect([await openMenus(), await run('[received, document.activeElement.localName]')]).toEqual([[], [[], 'input']]);
});

test('the pointer opens, switches and dismisses menus, whose items have roles and states', async () => {
  const toggled = vi.fn();
  const { click, clickAt, hover, find, openMenus, chosen } = await openWindow(item => [
    submenu(
      'File',
      item('Off', { enabled: false }),
      item('New', { accelerator: 'CmdOrCtrl+N' }),
      submenu('More', item('<b>')),
    ),
    submenu(
      'Help',
      { type: 'checkbox', label: 'Share', checked: true, click: toggled },
      { type: 'radio', label: 'One', checked: true, click() {} },
    ),
  ]);
  await click('File', 'Off');
  expect(await find('File')).toMatchObject({ hasPopup: 'menu', expanded: true });
  expect(await find('Off')).toMatchObject({ disabled: true });
  expect(await find('New')).toMatchObject({ role: 'menuitem', keyshortcuts: 'Control+N' });
  await hover('More');
  await click('<b>');
  await expect.poll(() => chosen).toEqual(['<b>']);

  await click('File');
  await hover('Help');
  expect(await find('One')).toMatchObject({ role: 'menuitemradio', checked: 'true' });
  await click('Share');
  await vi.waitFor(() => expect(toggled).toHaveBeenCalledExactlyOnceWith(false));
  await click('Help');
  await expect.poll(() => find('Share')).toMatchObject({ role: 'menuitemcheckbox', checked: 'false' });
  await clickAt({ x: 400, y: 300 });
  await expect.poll(openMenus).toEqual([]);
});

test('a drag from the bar chooses an item, but not the click that only opens the menu', async () => {
  const { mouse, click, find, chosen } = await openWindow(item => [submenu('File', item('New'), item('Quit'))]);
  async function dragToNew(seconds: number): Promise<void> {
    const timestamp = Date.now() / 1000;
    await mouse('mousePressed', (await find('File')).at, 'left', { timestamp });
    const { at } = await find('New');
    await mouse('mouseMoved', at);
    await mouse('mouseReleased', at, 'left', { timestamp: timestamp + seconds });
  }
  await dragToNew(0.6);
  await expect.poll(() => chosen).toEqual(['New']);
  await dragToNew(0.4);
  await click('Quit');
  await expect.poll(() => chosen).toEqual(['New', 'Quit']);
});

test('an open menu stays open when it is replaced', async () => {
  const { window, item, click, hover, press, focused, chosen } = await openWindow(make => [
    submenu('Timer', make('0:02')),
  ]);
  await click('Timer');
  await hover('0:02');
  host.shell.menus.setWindowMenu(window, [submenu('Timer', item('0:01'))]);
  await expect.poll(focused).toBe('0:01');
  await press('Enter');
  await expect.poll(() => chosen).toEqual(['0:01']);
});

test('a resize closes a menu, but the late event of an earlier resize does not', async () => {
  const { session, run, click, openMenus } = await openWindow(item => [submenu('File', item('New'))]);
  await click('File');
  await run(`dispatchEvent(new Event('resize'))`);
  expect(await openMenus()).toEqual(['File']);
  await session.send('Emulation.setDeviceMetricsOverride', {
    width: 400,
    height: 300,
    deviceScaleFactor: 1,
    mobile: false,
  });
  await expect.poll(openMenus).toEqual([]);
});

test('accelerators yield to the page and to typing, and a throwing command is only logged', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => logged.mockRestore());
  const { run, press, find, chosen } = await openWindow(item => [
    submenu(
      'File',
      ...['Ctrl+N', 'Ctrl+H', 'Delete'].map(accelerator => item(accelerator, { accelerator })),
      item('disabled', { accelerator: 'Ctrl+D', enabled: false }),
      { ...submenu('disabled', item('below disabled', { accelerator: 'Ctrl+E' })), enabled: false },
      item('broken', { accelerator: 'Ctrl+B', click: () => expect.fail('broken') }),
    ),
  ]);
  await find('File');
  await run(`addEventListener('keydown', event => event.key === 'h' && event.preventDefault());
    dispatchEvent(new KeyboardEvent('keydown', { key: 'n', ctrlKey: true }))`);
  for (const key of ['h', 'd', 'e', 'b']) await press(key, CTRL);
  await press('Delete');
  await run(`document.querySelector('input').focus()`);
  await press('Delete');
  await press('n', CTRL);
  await expect.poll(() => chosen).toEqual(['Delete', 'Ctrl+N']);
  expect(logged).toHaveBeenCalledOnce();
});

test('the Edit menu acts on the selection that the page had', async () => {
  const { run, click } = await openWindow(() => [{ type: 'standard-menu', role: 'edit' }]);
  const value = () => run(`document.querySelector('input').value`);
  await run(`getSelection().selectAllChildren(document.querySelector('p'))`);
  await click('edit', 'copy');
  await expect.poll(() => host.shell.clipboard.readText()).toBe('some text');

  await run(`{ const input = document.querySelector('input'); input.focus(); input.setSelectionRange(1, 4) }`);
  await click('edit', 'paste');
  await expect.poll(value).toBe('hsome texto');
  await click('edit', 'undo');
  await expect.poll(value).toBe('hello');
});

test('a context menu opens at the pointer above a modal dialog, and always reports its end once', async () => {
  const { window, run, item, find, click, clickAt, press, chosen } = await openWindow(() => []);
  const popup = (name: string, menu: PlainMenu = [item(name)]) =>
    host.shell.menus.popup(menu, { window, onClose: () => chosen.push(`${name} closed`) });
  await run(`document.querySelector('dialog').showModal()`);
  await clickAt({ x: 100, y: 100 }, 'right');
  popup('replaced');
  popup('chosen');
  expect((await find('chosen')).at).toEqual({ x: 116, y: 116 });
  await click('chosen');
  await expect.poll(() => chosen.length).toBe(3);

  await clickAt({ x: 590, y: 300 }, 'right');
  popup(
    'long',
    Array.from({ length: 64 }, (_, index) => item(`#${index}`)),
  );
  await find('#0');
  await press('End');
  expect((await find('#63')).at.y).toBeLessThan(Number(await run('innerHeight')));
  await press('Escape');
  await expect.poll(() => chosen.length).toBe(4);
  expect(await run(`document.querySelector('dialog').open`)).toBe(true);

  popup('orphaned');
  window.close();
  await expect
    .poll(() => chosen)
    .toEqual(['replaced closed', 'chosen', 'chosen closed', 'long closed', 'orphaned closed']);
});

test('menus follow the colour scheme', async () => {
  const { session, find } = await openWindow(() => [submenu('File')]);
  await find('File');
  async function barBrightness(value: string): Promise<number | undefined> {
    await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
    const clip = { x: 300, y: 10, width: 1, height: 1, scale: 1 };
    const { data } = await session.send<{ data: string }>('Page.captureScreenshot', { clip });
    return (await sharp(Buffer.from(data, 'base64')).raw().toBuffer())[0];
  }
  expect(await barBrightness('light')).toBeGreaterThan(200);
  expect(await barBrightness('dark')).toBeLessThan(50);
});
