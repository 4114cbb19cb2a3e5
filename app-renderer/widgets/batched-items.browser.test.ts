import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
  await stage.page.setViewportSize({ width: 1000, height: 600 });
});
afterAll(() => stage.close());

const rows = (count: number) => Array.from({ length: count }, (_, id) => ({ id }));
const button = { type: 'Button', label: 'Row {{ this.id }}' };
const list = (more = {}) => ({ type: 'List', source: '{{ state.rows }}', children: [button], ...more });
const row = (id: number) => stage.page.getByRole('button', { name: `Row ${id}`, exact: true });
const rendered = () => stage.page.locator('.kivo-list-item').count();
const focusedText = () => stage.page.evaluate(() => document.activeElement?.textContent);

test.each([
  ['stack', list(), 1000, 'y'],
  ['stack in a scrolling Column', { type: 'Column', maxHeight: 'md', children: [list()] }, 1000, 'y'],
  ['grid of 7', list({ columns: 7 }), 1000, 'y'],
  ['grid of 3 collapsed to 2', list({ columns: 3 }), 720, 'y'],
  ['rail', list({ layout: 'rail' }), 1000, 'x'],
] as const)(
  'in a %s, spacers take exactly the place of their items until scrolled near',
  async (_, node, width, axis) => {
    await stage.page.setViewportSize({ width, height: 600 });
    await stage.showNodes([node], { rows: rows(1001) });
    // The batches near the viewport may already be revealed: six of them in the grid of 7.
    expect(await rendered()).toBeLessThan(600);
    const offsetOfLast = () =>
      stage.page.locator('ul').evaluate(({ firstElementChild: first, lastElementChild: last }) => {
        const [from, to] = [first, last].map(item => item?.getBoundingClientRect()) as [DOMRect, DOMRect];
        return { x: to.x - from.x, y: to.y - from.y };
      });
    const estimated = await offsetOfLast();

    await stage.page.waitForFunction(() => {
      const spacer = document.querySelector('[data-batch-spacer]');
      spacer?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      return !spacer;
    });
    expect(await rendered()).toBe(1001);
    const actual = await offsetOfLast();
    expect(actual[axis]).toBeGreaterThan(5000);
    expect(Math.hypot(actual.x - estimated.x, actual.y - estimated.y)).toBeLessThan(20);
  },
);

test.each([
  ['masonry', { layout: 'masonry' }],
  ['a nested Tick', { children: [{ type: 'Card', children: [{ type: 'Tick', intervalMs: 1e6, actions: [] }] }] }],
  ['a Modal', { children: [{ type: 'Modal', open: 'false', children: [] }] }],
])('a list with %s is rendered whole', async (_, more) => {
  await stage.showNodes([list(more)], { rows: rows(300) });
  expect(await rendered()).toBe(300);
});

test('a list that hides its items with `showIf` renders only the match, also from an unrendered batch', async () => {
  const children = [{ ...button, showIf: 'this.id == (state.wanted ?? this.id)' }];
  await stage.showNodes([list({ children })], { rows: rows(1001) });
  await stage.setState('wanted', 500);
  await expect.poll(() => stage.page.getByRole('button').allTextContents()).toEqual(['Row 500']);
  expect(await rendered()).toBe(1);
});

test('focus and typed text survive scrolling, filtering and reordering', async () => {
  const box = { type: 'Combobox', label: 'Row {{ this.id }}', options: [] };
  await stage.showNodes([list({ children: [box] })], { rows: rows(1000) });
  const field = stage.page.getByLabel('Row 59', { exact: true }).first();
  await field.fill('draft');
  await stage.page.locator('.kivo-list-item').last().scrollIntoViewIfNeeded();
  const scattered = rows(1000).filter(({ id }) => id % 10 === 9);
  for (const next of [scattered, rows(1000), [...rows(1500).slice(1000), ...rows(1000)]]) {
    await stage.setState('rows', next);
    expect(await field.evaluate(input => input === document.activeElement)).toBe(true);
    expect(await field.inputValue()).toBe('draft');
  }
  // The scattered rows don't pull in their batches.
  expect(await rendered()).toBeLessThan(600);
});

test('End and Shift+Tab reach the last row, whose position screen readers are told', async () => {
  // Rows that are taller than the first batch suggests.
  const extra = { type: 'Text', content: 'more', showIf: 'this.id > 100' };
  const after = { type: 'TextInput', label: 'After' };
  await stage.showNodes([list({ children: [extra, button] }), after], { rows: rows(5000) });
  // The page grows on the way, as when a batch is revealed just before the key.
  await stage.page.locator('ul').evaluate(ul => {
    scrollTo(0, 0);
    const grow = () => ul.style.setProperty('padding-top', '3000px');
    document.addEventListener('keydown', () => document.addEventListener('scroll', grow, { once: true }), {
      once: true,
    });
  });
  await stage.page.keyboard.press('End');
  await expect.poll(async () => (await row(4999).boundingBox())?.y).toBeLessThan(600);
  await stage.page.getByLabel('After').press('Shift+Tab');
  expect(await focusedText()).toBe('Row 4999');
  const item = stage.page.getByRole('listitem').last();
  expect([await item.getAttribute('aria-posinset'), await item.getAttribute('aria-setsize')]).toEqual(['5000', '5000']);
  // Polled, because another batch may be revealed between the two counts.
  await expect.poll(async () => (await stage.page.getByRole('listitem').count()) - (await rendered())).toBe(0);
});

test('Tab finds the next control in a batch that is far out of view', async () => {
  const children = [
    { type: 'Text', content: '\n'.repeat(5) },
    { ...button, showIf: 'this.id % 50 == 0' },
  ];
  await stage.showNodes([list({ children })], { rows: rows(401) });
  const visit = async (from: number, key: string) => {
    await row(from).focus();
    const visited = [];
    for (let step = 0; step < 3; step++) {
      await stage.page.keyboard.press(key);
      visited.push(await focusedText());
    }
    return visited;
  };
  expect(await visit(0, 'Tab')).toEqual(['Row 50', 'Row 100', 'Row 150']);
  expect(await visit(400, 'Shift+Tab')).toEqual(['Row 350', 'Row 300', 'Row 250']);
});

test('a list that re-renders in every frame still reveals its batches', async () => {
  const actions = [{ type: 'state.set', target: 'frame', value: '{{ state.frame + 1 }}' }];
  const tick = { type: 'Tick', intervalMs: 16, purpose: 'animation', actions };
  await stage.showNodes([tick, list({ source: '{{ state.frame ? state.rows : [] }}' })], { rows: rows(500), frame: 1 });
  await stage.page
    .locator('[data-batch-spacer]')
    .first()
    .evaluate(spacer => spacer.scrollIntoView());
  await row(60).waitFor();
});
