/*
 * Drives the context menu, command palette and drop zone in a browser with pointer, keyboard and
 * hand-made DOM events. The stage is opened once, so the tests share its page and window size,
 * while each test shows its own nodes on it. The actions in those nodes append to `log` in the
 * app's state, so reading it back tells which actions ran and in what order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { seriousAccessibilityFindings } from '#test/support/pages/accessibility.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
  // The in-page menu test depends on this size for its expected edges of 792 and 592.
  await stage.page.setViewportSize({ width: 800, height: 600 });
});
afterAll(() => stage.close());

/** Appends to `state.log`. */
const log = (entry: string): ActionList => [
  { type: 'state.set', target: 'log', value: `{{ (state.log ?? []).concat([${entry}]) }}` },
];
/**
 * Undefined until a first action has run, because `log` creates the list on demand.
 */
const logged = async () => (await stage.state()).log;
const press = async (...keys: string[]) => {
  for (const key of keys) await stage.page.keyboard.press(key);
};

const menu = () => stage.page.getByRole('menu');
const contextMenu = (...items: object[]): ComponentNode => ({ type: 'ContextMenu', items });

test('the innermost ContextMenu opens anywhere in its card, in the colours of the app, for its row', async () => {
  // The separator takes index 1, so picking the last item works only if separators are counted and
  // index 2 reaches its actions.
  const inner = contextMenu(
    { label: 'Locked', disabled: 'this.locked', actions: log("'locked'") },
    { kind: 'separator' },
    { label: 'Open {{ this.name }}', actions: log('this.name') },
  );
  const list = {
    type: 'List',
    source: '{{ state.rows }}',
    children: [{ type: 'Card', title: 'Card', children: [inner] }],
  };
  // This is pure red in HSL, hence the `rgb(255, 0, 0)` below. The in-page menu is rendered into
  // the body, outside the app's theme, so it turns red only if the theme is copied to it.
  const theme = { preset: 'custom' as const, tokens: { background: '0 100% 50%' } };
  await stage.show(
    {
      meta: { id: 'app', name: 'App', theme },
      pages: { home: { type: 'Page', children: [list, contextMenu({ label: 'Outer' })] } },
    },
    { initialState: { rows: [{ name: 'Ann' }, { name: 'Bea', locked: true }] } },
  );
  // The last card belongs to Bea. The page's own menu would list `Outer`, so its absence shows
  // that the inner menu stopped the event.
  await stage.page.getByText('Card').last().click({ button: 'right' });
  expect(await stage.page.getByRole('menuitem').allTextContents()).toEqual(['Locked', 'Open Bea']);
  expect(await menu().evaluate(element => getComputedStyle(element).backgroundColor)).toBe('rgb(255, 0, 0)');
  // Bea is locked, which disables the first item, so a single ArrowDown has to land on `Open Bea`.
  await press('ArrowDown', 'Enter');
  // Ann's row has no `locked` field, so the same item is enabled here and its click is logged.
  await stage.page.getByText('Card').first().click({ button: 'right' });
  await menu().getByText('Locked').click();
  expect([await logged(), await menu().count()]).toEqual([['Bea', 'locked'], 0]);
});

test('the in-page menu stays inside the window, and closes without closing a Modal', async () => {
  const children = [{ type: 'TextInput', label: 'Name' }, contextMenu({ label: 'Item' })];
  // Any attempt to close the Modal would be logged, so an undefined log at the end shows that the
  // menu kept all four closings to itself.
  await stage.showNodes([{ type: 'Modal', open: 'true', onClose: log("'closed'"), children }]);
  const field = stage.page.getByLabel('Name');
  for (const close of [
    () => press('Escape'),
    () => stage.page.locator('.kivo-modal-body').dispatchEvent('scroll'),
    () => stage.page.evaluate(() => window.dispatchEvent(new Event('blur'))),
    () => field.click(),
  ]) {
    // The point lies 10px from the right edge and 5px from the bottom, too close for the menu to
    // fit. It is therefore moved to end 8px inside the window: 800 - 8 = 792 and 600 - 8 = 592.
    await field.evaluate(input => {
      input.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: 790, clientY: 595 }));
    });
    const { x, y, width, height } = (await menu().boundingBox()) as DOMRect;
    expect([x + width, y + height].map(Math.round)).toEqual([792, 592]);
    await close();
    await menu().waitFor({ state: 'detached' });
    // The menu takes the focus when it opens, so each way of closing must leave the field focused
    // again.
    expect(await field.evaluate(input => input === document.activeElement)).toBe(true);
  }
  expect(await logged()).toBeUndefined();
});

test('a static preview opens no context menu', async () => {
  const children = [{ type: 'Text', content: 'Here' }, contextMenu({ label: 'Item' })];
  await stage.show({ pages: { home: { type: 'Page', children } } }, { mode: 'static-preview' });
  await stage.page.getByText('Here').dispatchEvent('contextmenu');
  expect(await menu().count()).toBe(0);
});

/**
 * The second source evaluates to a number instead of a list, and the expected results show that it
 * adds no entries.
 */
const palette = {
  type: 'CommandPalette',
  commands: ['New note', 'Open notes'].map(label => ({ label, shortcut: 'F1', actions: log(`'${label}'`) })),
  sources: [
    { source: '{{ state.rows }}', hintField: 'city', actions: log('this.name') },
    { source: '{{ 1 }}', actions: [] },
  ],
  onClose: log("'closed'"),
};
const results = () => stage.page.getByRole('option').allTextContents();

test('a CommandPalette searches commands and rows, and runs the pick after onClose', async () => {
  // The second row has no `name`, and the results are expected to leave it out although its city
  // begins with the query.
  const rows = [{ name: 'Nora', city: 'Oslo' }, { city: 'Nowhere' }];
  await stage.showNodes([{ type: 'TextInput', label: 'Name' }, palette], { rows });
  await stage.page.getByLabel('Name').focus();
  // ArrowDown makes index 1 active, and typing has to reset that to 0. Tab must leave the focus in
  // the input, or the text typed next would go elsewhere.
  await press('Control+k', 'ArrowDown', 'Tab');
  await stage.page.keyboard.type('no');
  expect(await results()).toEqual(['NoraOslo', 'New noteF1', 'Open notesF1']);
  expect(await seriousAccessibilityFindings(stage.page)).toEqual([]);
  // ArrowUp cannot go above index 0, so the first Enter picks Nora. The reopened palette has an
  // empty query and three entries: the arrows go to 1, then 2, stay at 2, and return to 1, which
  // is `Open notes`.
  await press('ArrowUp', 'Enter', 'Control+k', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp', 'Enter');
  expect(await logged()).toEqual(['closed', 'Nora', 'closed', 'Open notes']);
  expect(await stage.page.getByLabel('Name').evaluate(input => input === document.activeElement)).toBe(true);
});

test('the hotkey keeps the query, and Escape closes only the palette', async () => {
  await stage.showNodes([{ type: 'Modal', open: 'true', onClose: log("'modal'"), children: [] }, palette]);
  await stage.page.getByRole('dialog').waitFor();
  // Nothing matches `z`, so Enter does nothing. The last two presses hide the palette and show it
  // again.
  await press('Control+k', 'z', 'Enter', 'Control+k', 'Control+k');
  expect(await stage.page.getByRole('combobox').inputValue()).toBe('z');
  await stage.page.getByText('No matches').waitFor();
  await press('Escape', 'Control+k');
  // The single `closed` comes from Escape: hiding by hotkey logs nothing, and the Modal's
  // `onClose` never ran. Escape also cleared the query.
  expect([await logged(), await stage.page.getByRole('combobox').inputValue()]).toEqual([['closed'], '']);
});

test('`open` opens a palette with an invalid hotkey, and never closes it', async () => {
  await stage.showNodes([{ ...palette, hotkey: 'Mod+', open: 'state.open' }], { open: true });
  await expect.poll(results).toHaveLength(2);
  await stage.setState('open', false);
  expect(await results()).toHaveLength(2);
  // This point near the bottom left corner hits the backdrop, outside the panel.
  await stage.page.mouse.click(5, 595);
  expect(await results()).toEqual([]);
});

test('a DropZone uploads files that have no path, and stops at the first failure', async () => {
  const uploads: string[] = [];
  await stage.page.route('**/api/run/upload', route => {
    // The name is read from the multipart body, so `uploads` records the files in the order in
    // which they were sent.
    const name = /filename="(.*?)"/.exec(route.request().postData() ?? '')?.[1] ?? '';
    uploads.push(name);
    return name === 'huge'
      ? route.fulfill({ status: 402, json: { error: 'cap', code: 'storage_cap_exceeded' } })
      : route.fulfill({ json: { file: { id: `id-${name}`, name, size: 1, mimeType: 'text/plain' } } });
  });
  // A locator is resolved at each use, so it can be made before any zone is shown and then serves
  // both zones.
  const zone = stage.page.locator('[data-kivo-drop-zone]');
  const drop = (...names: string[]) =>
    zone.evaluate((element, names) => {
      // Only the names are passed into the page; the files and the event have to be created there.
      const dataTransfer = new DataTransfer();
      for (const name of names) dataTransfer.items.add(new File(['x'], name));
      element.dispatchEvent(new DragEvent('drop', { bubbles: true, dataTransfer }));
    }, names);

  await stage.showNodes([{ type: 'DropZone', onDrop: log('this') }]);
  await drop('a', 'huge', 'c');
  await zone.getByText('Storage is full').waitFor();
  // `a` was uploaded before `huge` failed, yet `onDrop` did not run, and `c` was never sent.
  expect([uploads, await logged()]).toEqual([['a', 'huge'], undefined]);

  await stage.showNodes([{ type: 'DropZone', multiple: false, onDrop: log('this') }]);
  await drop('d', 'e');
  await zone.getByText('1 file(s) received').waitFor();
  // With `multiple` off only `d` is taken. Its values come from the stubbed response, and `paths`
  // stays empty because the file was uploaded.
  const files = [{ id: 'id-d', name: 'd', size: 1, type: 'text/plain' }];
  expect(await logged()).toEqual([{ files, paths: [], count: 1 }]);

  // The wait must start before the key press, or the event could fire unobserved.
  const [chooser] = await Promise.all([stage.page.waitForEvent('filechooser'), zone.press('Space')]);
  await chooser.setFiles({ name: 'f', mimeType: 'text/plain', buffer: Buffer.from('x') });
  await expect.poll(logged).toHaveLength(2);
});
