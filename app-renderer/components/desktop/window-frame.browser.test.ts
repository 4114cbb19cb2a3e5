import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { setState } from '#test/documents/actions.ts';
import type { StagedAppProps } from '#test/support/pages/app-page.tsx';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
  await stage.page.setViewportSize({ width: 1000, height: 600 });
});
afterAll(() => stage.close());

const text = (content: string): ComponentNode => ({ type: 'Text', content });
const showShell = (shell: object, props: Partial<StagedAppProps> = {}) =>
  stage.show(
    {
      meta: { id: 'app', name: 'App', target: 'rarezaz' },
      pages: { home: { type: 'Page', children: [{ type: 'WindowShell', children: [], ...shell }] } },
    },
    props,
  );
const panel = (side: string) => stage.page.locator(`[data-kivo-side-panel=${side}]`);
const widthOf = async (element: Locator) => (await element.boundingBox())?.width;
const button = (name: string) => stage.page.getByRole('button', { name, exact: true });

/** Presses a separator and moves it, without releasing it. */
async function drag(separator: Locator, dx: number, dy = 0): Promise<void> {
  const { x, y, width, height } = (await separator.boundingBox()) as DOMRect;
  const [fromX, fromY] = [Math.floor(x + width / 2), Math.floor(y + height / 2)];
  await stage.page.mouse.move(fromX, fromY);
  await stage.page.mouse.down();
  await stage.page.mouse.move(fromX + dx, fromY + dy, { steps: 3 });
}

test.each([
  ['left', {}, 100, { sidebarWidth: 340 }],
  ['left', { sidebarWidth: 600 }, -10, { sidebarWidth: 480 }],
  ['left', {}, -200, { sidebarWidth: 160 }],
  ['right', {}, -100, { inspectorWidth: 380 }],
])('dragging the %s panel of %j by %i px writes %j, at the end only', async (side, props, distance, stored) => {
  await showShell({ id: 'w', sidebar: [text('S')], inspector: [text('I')], ...props });
  await drag(panel(side).getByRole('separator'), distance);
  await expect.poll(() => widthOf(panel(side))).toBe(Object.values(stored)[0]);
  expect(await stage.state()).toEqual({});
  await stage.page.mouse.up();
  expect(await stage.state()).toEqual({ __ui: { w: stored } });
});

test('a cancelled drag keeps its last position, and arrow keys resize too', async () => {
  await showShell({ id: 'w', sidebar: [text('S')] });
  const separator = panel('left').getByRole('separator');
  await drag(separator, 60);
  await expect.poll(() => widthOf(panel('left'))).toBe(300);
  await separator.dispatchEvent('pointercancel');
  await stage.page.mouse.up();
  await separator.press('ArrowLeft');
  expect(await stage.state()).toEqual({ __ui: { w: { sidebarWidth: 284 } } });
});

test('a shell without an id collapses and reopens its panels by keyboard', async () => {
  await showShell({ sidebar: [text('S')], inspector: [text('I')], inspectorCollapsible: false });
  await button('Hide sidebar').press('Enter');
  expect([await widthOf(button('Show sidebar')), await panel('left').count()]).toEqual([20, 0]);
  await stage.page.keyboard.press('Enter');
  expect(await widthOf(panel('left'))).toBe(240);
  expect(await button('Hide inspector').count()).toBe(0);
  expect(await stage.state()).toEqual({});
});

test("the host's chrome joins the app's toolbar, sidebar, inspector and status bar", async () => {
  const hostChrome = { toolbarLeading: 'Lead', toolbarTrailing: 'Trail', statusTrailing: 'Idle', inspector: 'Log' };
  const search = { bindTo: 'q', placeholder: { en: 'Find {{ state.what }}', ja: '検索' } };
  const slots = {
    id: 'w',
    toolbar: [{ type: 'Toolbar', title: 'Title', search, children: [text('Item')] }],
    inspector: [text('Own')],
    statusBar: [{ type: 'StatusBar', children: [text('Left')], trailing: [text('Right')] }],
  };
  const initialState = { what: 'notes', __ui: { w: { inspectorWidth: 320, inspectorCollapsed: true } } };
  await showShell(slots, { hostChrome, sidebarHeader: 'Sessions', initialState });
  expect(await stage.page.textContent('[data-kivo-window-shell]')).toBe(
    'SessionsTitleLeadItemTrailActivityInspectorLogLeftRightIdle',
  );
  expect(await widthOf(panel('right'))).toBe(320);
  await stage.page.getByRole('tab', { name: 'Inspector' }).click();
  await panel('right').getByText('Own').waitFor();
  await stage.page.getByPlaceholder('Find notes').fill('soup');
  expect(await stage.state()).toEqual({ ...initialState, q: 'soup' });

  await showShell({}, { hostChrome });
  expect(await stage.page.textContent('[data-kivo-host-strip]')).toBe('LeadTrail');
});

const area = { type: 'Textarea' };
const overlays = [
  { type: 'Modal', open: 'true', children: [] },
  { type: 'CommandPalette' },
  { type: 'Tick', intervalMs: 1e6, actions: [] },
];
test.each([
  ['a Textarea with overlays and behaviours', [area, ...overlays], true],
  ['a Textarea with a Text', [area, text('x')], false],
  ['only overlays', overlays, false],
])('whether content of %s is flush', async (_, children, flush) => {
  await showShell({ children });
  const heights = await stage.page
    .locator('[data-pane=flush] > *')
    .evaluateAll(blocks => blocks.map(block => block.clientHeight).filter(Boolean));
  expect(heights).toEqual(flush ? [600] : []);
});

test.each([
  [{ sizes: [1, 1] }, 1000, [1.76, 0.24]],
  [{ sizes: [1, 1], direction: 'vertical' }, -1000, [0.4, 1.6]],
  [{ sizes: [2, 1], children: [text('a'), text('b'), text('c')] }, -101, [1.596, 1.404, 1]],
  [{ minSize: 700 }, 100, [0.6, 1.4]],
  [{ minSize: 2000 }, 100, [1, 1]],
])('dragging a SplitPane with %j by %i px stores %j', async (props, distance, sizes) => {
  await showShell({ children: [{ type: 'SplitPane', id: 's', children: [text('a'), text('b')], ...props }] });
  const separator = stage.page.getByRole('separator').first();
  await ('direction' in props ? drag(separator, 0, distance) : drag(separator, distance));
  expect(await stage.state()).toEqual({});
  await stage.page.mouse.up();
  expect(await stage.state()).toEqual({ __ui: { s: { sizes } } });
});

test.each([[[0, -1]], ['none'], [[0.2, 0.2, 9]]])('stored pane sizes of %j give two equal halves', async sizes => {
  const children = [{ type: 'SplitPane', id: 's', children: [text('a'), text('b')] }];
  await showShell({ children }, { initialState: { __ui: { s: { sizes } } } });
  expect(await widthOf(stage.page.locator('.kivo-pane').first())).toBe(499.5);
});

test('panes without enough room keep a readable width, and scroll', async () => {
  await showShell({
    sidebar: [text('s')],
    sidebarWidth: 900,
    children: [{ type: 'SplitPane', children: [text('a'), text('b')] }],
  });
  expect(await widthOf(stage.page.locator('.kivo-pane').first())).toBe(120);
  await stage.page.getByText('b', { exact: true }).scrollIntoViewIfNeeded();
  expect(await stage.page.locator('.kivo-window-body').evaluate(body => body.scrollLeft)).toBeGreaterThan(0);
});

test('an Inspector shows its target as `this`, and remembers collapsed sections while nothing is selected', async () => {
  const sections = [
    { label: 'A', children: [text('[{{ this.value }}{{ this.name }}]')] },
    { label: 'B', collapsible: false, children: [text('b')] },
  ];
  await stage.showNodes([{ type: 'Inspector', target: 'state.item', sections }]);
  const shownFor = async (item: unknown) => {
    await stage.setState('item', item);
    return stage.page.textContent('[data-kivo-inspector]');
  };
  expect([await shownFor(0), await shownFor({ name: 'Ann' })]).toEqual(['A[0]Bb', 'A[Ann]Bb']);
  await button('A').click();
  expect([await shownFor(''), await shownFor(false)]).toEqual(['Nothing selected', 'ABb']);
  expect(await button('B').isDisabled()).toBe(true);
});

const options = () => stage.page.getByRole('option');

test('a SourceList selects one row of a collection, and passes it to onSelect', async () => {
  const rows = [
    { _id: 'a', title: 'Ann', team: 'Red', open: 0 },
    { _id: 'b', name: 'Bea', team: 'Red', label: 'ignored' },
    { _id: 'c' },
    { _id: 'd', team: 'Red' },
  ];
  const onSelect = [{ type: 'state.set', target: 'received', value: '{{ this }}' }];
  const list = { source: '{{ state.rows }}', groupField: 'team', countField: 'open', bindTo: 'picked', onSelect };
  await stage.showNodes([{ type: 'SourceList', ...list }], { rows });
  expect(await stage.page.getByRole('listbox').textContent()).toBe('RedAnn0BeacRedd');
  await options().nth(1).click();
  expect(await stage.state()).toEqual({ rows, picked: 'b', received: { ...rows[1], label: 'Bea', value: 'b' } });
  expect(await stage.page.getByRole('option', { selected: true }).allTextContents()).toEqual(['Bea']);
});

test('another entry of a SourceList opens at its top, but the same one stays where it was read to', async () => {
  const items = ['a', 'b'].map(value => ({ label: value, value }));
  const textarea = (label: string) => ({ type: 'Textarea', label, bindTo: 'text' });
  const scrolling = { type: 'Column', maxHeight: 'sm', children: [{ type: 'Markdown', content: '{{ state.text }}' }] };
  const sidebar = [textarea('Before'), { type: 'SourceList', items, bindTo: 'picked' }];
  const shell = { type: 'WindowShell', sidebar, children: [textarea('After'), scrolling] };
  await stage.showNodes([shell], { picked: 'a', text: 'line\n\n'.repeat(99) });
  await stage.page.getByText('line').last().waitFor();
  const scrolled = () =>
    stage.page.evaluate(() => [...document.querySelectorAll('*')].map(each => each.scrollTop).filter(Boolean));
  await stage.page.evaluate(() => {
    for (const each of document.querySelectorAll('textarea, .max-h-48')) each.scrollTop = 50;
  });
  await options().first().click();
  expect(await scrolled()).toEqual([50, 50, 50]);
  await options().last().click();
  expect(await scrolled()).toEqual([50]);
});

test('the focus stays on the selected row of a SourceList when the app selects another', async () => {
  const items = ['a', 'b', 'c'].map(value => ({ label: value, value }));
  const onClick = [...setState('picked', 'c'), ...setState('adding', false)];
  const modal = { type: 'Modal', open: 'state.adding', children: [{ type: 'Button', label: 'Add', onClick }] };
  await stage.showNodes([{ type: 'SourceList', items, bindTo: 'picked' }, modal], { picked: 'a' });
  const focused = () => stage.page.evaluate(() => document.activeElement?.textContent);
  await options().first().focus();
  await stage.setState('picked', 'b');
  await expect.poll(focused).toBe('b');
  await stage.setState('adding', true);
  await button('Add').press('Enter');
  await expect.poll(focused).toBe('c');
});

test('a long SourceList is one tab stop, from which the keys reach rows that are not rendered yet', async () => {
  const list = { type: 'SourceList', source: '{{ state.rows }}', bindTo: 'picked' };
  const rows = Array.from({ length: 5000 }, (_, n) => n);
  await stage.showNodes([{ type: 'Button', label: 'Before' }, list], { rows, picked: 2500 });
  // The first batch grows once the list has been laid out, but of the middle there is only the selected row.
  const rendered = (await options().allTextContents()).map(Number);
  expect(rendered.filter(row => row >= 300 && row < 4900)).toEqual([2500]);
  await button('Before').focus();
  for (const [keys, picked] of [
    [['Tab', 'ArrowDown', 'ArrowDown'], '2502'],
    [['End', 'ArrowDown', 'ArrowUp'], '4998'],
    [['Home', 'Shift+Tab', 'Tab'], '4998'],
  ] as const) {
    for (const key of [...keys, 'Enter']) await stage.page.keyboard.press(key);
    expect((await stage.state()).picked).toBe(picked);
  }
});
