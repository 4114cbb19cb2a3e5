/*
 * Checks layout components in a real browser, largely by comparing the positions and sizes of
 * rendered elements. One stage is opened before the tests and shared by them, so tests replace its
 * nodes and several set the viewport size for themselves. Operations called on the stage are
 * recorded in `calls` and then wait for the shared `answer`, which lets the test of a busy Button
 * decide when and how a call ends.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { setState } from '#test/documents/actions.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
let answer = Promise.withResolvers<void>();
const calls: string[] = [];
beforeAll(async () => {
  stage = await openAppStage({
    async runOperation({ operation }) {
      calls.push(operation);
      // `answer` is read at the time of the call, so replacing it affects later calls, while one
      // that already waits keeps its own promise.
      await answer.promise;
    },
  });
});
afterAll(() => stage.close());

const text = (content: string, more = {}): ComponentNode => ({ type: 'Text', content, ...more });
const button = (label: string, more = {}): ComponentNode => ({ type: 'Button', label, ...more });
const root = () => stage.page.locator('.kivo-page');
/** The rounded bounding boxes of a selector's matches. */
const boxes = (selector: string) =>
  root()
    .locator(selector)
    .evaluateAll(found =>
      found.map(element => {
        const { x, y, width, height } = element.getBoundingClientRect();
        return [x, y, width, height].map(Math.round) as [number, number, number, number];
      }),
    );

test('a Row divides its width by weight among its visible children', async () => {
  await stage.page.setViewportSize({ width: 1000, height: 600 });
  // Sits between the two texts but is not visible, so it may use up neither a weight nor a gap:
  // (952 - 16) / 3 = 312 for `b`, and twice that, 624, for `a`.
  const quiet = { type: 'Tick', intervalMs: 1000, actions: [], showIf: 'false' };
  const row = { type: 'Row', weights: [2, 1], children: [text('a'), quiet, text('b')] };
  await stage.showNodes([row, { ...row, fit: 'content', justify: 'between' }]);
  const [a, b, left, right] = await boxes('p');
  // 952 pixels of content with a gap of 16.
  expect([a?.[2], b?.[2]]).toEqual([624, 312]);
  // The second row spreads its texts to both edges of the content, from 24 to 1000 - 24 = 976.
  expect([left?.[0], right && right[0] + right[2]]).toEqual([24, 976]);
});

// Each entry gives the columns asked for, the page width and the columns expected. Three columns
// shrink to two and then one, while six remain six even at 320 pixels, because gridColumnsStyle
// collapses four at most.
test.each([
  [3, 640, 1],
  [3, 704, 2],
  [3, 800, 3],
  [6, 320, 6],
  [1, 800, 1],
])('a grid of %i columns on a page of %i pixels shows %i', async (columns, width, expected) => {
  await stage.page.setViewportSize({ width, height: 600 });
  await stage.showNodes([{ type: 'Grid', columns, children: Array.from({ length: 6 }, () => text('x')) }]);
  const places = await boxes('p');
  // Cells in the same column share a left edge, so the number of distinct edges is the number of
  // columns.
  expect(new Set(places.map(([x]) => x)).size).toBe(expected);
});

test('a hidden child keeps its place in grids and rows, unlike a closed Modal', async () => {
  await stage.page.setViewportSize({ width: 1000, height: 600 });
  const closed = { type: 'Modal', open: 'false', showIf: 'true', children: [] };
  const children = [text('a'), closed, text('b', { showIf: 'state.b' }), text('c')];
  await stage.showNodes([
    { type: 'Grid', columns: 4, children },
    { type: 'Row', children },
    { type: 'Row', fit: 'content', justify: 'between', children: [text('b', { showIf: 'state.b' }), text('c')] },
  ]);
  const lefts = (all: [number, ...unknown[]][]) => all.map(([x]) => x);
  const hidden = lefts(await boxes('p'));
  await stage.setState('b', true);
  const shown = lefts(await boxes('p'));
  // Once `b` is shown there are eight texts: a, b, c in the grid, the same in the first row, and
  // b, c in the second. Without each `b`, indexes 0, 2, 3, 5 and 7 remain, and those must not have
  // moved.
  expect(hidden).toEqual([shown[0], shown[2], shown[3], shown[5], shown[7]]);

  // A narrow grid is a stack.
  await stage.page.setViewportSize({ width: 500, height: 600 });
  await stage.showNodes([{ type: 'Grid', children: [text('a'), text('b', { showIf: 'false' }), text('c')] }]);
  const [first, last] = await boxes('p');
  // From the bottom of the first text to the top of the last there is one medium gap of 12 pixels.
  // A place kept for the hidden cell would add another.
  expect(first && last && last[1] - first[1] - first[3]).toBe(12);

  // Alternatives in a row of natural widths.
  const either = [text('a'), text('b', { showIf: 'state.b' }), text('b', { showIf: '!state.b' }), text('c')];
  await stage.showNodes([{ type: 'Row', fit: 'content', children: either }]);
  const before = await boxes('p');
  await stage.setState('b', true);
  // Exactly one of the two `b` texts is visible at a time, so swapping them must leave all the
  // boxes as they were.
  expect(await boxes('p')).toEqual(before);
});

test('a hidden child leaves no gap in a stack', async () => {
  await stage.showNodes([text('a'), text('b', { showIf: 'false' }), text('c')]);
  const [a, c] = await boxes('p');
  // One gap of the page's stack, which would be larger if the hidden text still took part.
  expect(c && a && c[1] - a[1] - a[3]).toBe(24);
});

test('long words wrap instead of overflowing', async () => {
  await stage.page.setViewportSize({ width: 380, height: 600 });
  // The address has 171 characters and no space, far too wide for one line on a page of 380
  // pixels.
  const long = `see https://example.test/${'path/'.repeat(30)}`;
  const nodes: readonly ComponentNode[] = [
    text(long),
    { type: 'Heading', content: long },
    button(long),
    { type: 'Checkbox', label: long },
    { type: 'Switch', label: long },
    { type: 'RadioGroup', options: [long] },
    { type: 'RadioGroup', options: [long], variant: 'chips' },
    { type: 'Stat', label: long, value: long },
    { type: 'Row', children: [text('a'), text('b')] },
  ];
  await stage.showNodes([
    { type: 'Row', fit: 'content', children: nodes },
    { type: 'Card', title: long, description: long, children: nodes },
    // Narrower than the minimum width of a Row's children.
    { type: 'Grid', columns: 5, children: [{ type: 'Row', children: [text('a'), text('b')] }] },
  ]);
  // An element whose content is wider than itself has a scrollWidth above its clientWidth. Inline
  // elements report a clientWidth of 0 and are left out.
  const cut = await root()
    .locator('*')
    .evaluateAll(all => all.filter(({ scrollWidth, clientWidth }) => clientWidth && scrollWidth > clientWidth).length);
  expect(cut).toBe(0);
});

test('cards in a row have equal heights, with their actions at the bottom', async () => {
  await stage.page.setViewportSize({ width: 1000, height: 600 });
  const footer = { type: 'Row', fit: 'content', children: [button('One'), button('Two')] };
  const stat = { type: 'Stat', label: 'Sum', value: '1' };
  await stage.showNodes([
    {
      type: 'Grid',
      columns: 3,
      children: [
        { type: 'Card', title: 'Long', children: [text('a'), text('b'), text('c'), button('Go')] },
        { type: 'Card', title: 'Short', children: [stat, footer] },
        {
          type: 'Card',
          title: 'Not pinned',
          children: [
            { type: 'Column', children: [stat] },
            { ...footer, children: [button('Go'), text('x')] },
          ],
        },
      ],
    },
  ]);
  const cards = await boxes('.kivo-card');
  // The cards start at the same height in one grid row, so equal bottom edges mean equal heights.
  expect(new Set(cards.map(([, y, , height]) => y + height)).size).toBe(1);
  const bottoms = (await boxes('.kivo-button')).map(([, y, , height]) => y + height);
  expect(new Set(bottoms.slice(0, 3)).size).toBe(1);
  // The buttons come in document order: Go, One, Two, then the Go of the third card. That last one
  // shares its Row with a Text, so isCardActionFooter refuses the Row and it stays higher up.
  expect(bottoms[3]).toBeLessThan(bottoms[0] as number);
  const borders = await root()
    .locator('.kivo-stat')
    .evaluateAll(stats => stats.map(stat => getComputedStyle(stat).borderTopWidth));
  // The first Stat is a direct child of its card, is rendered within InCardContext and has no
  // border. The second lies inside a Column, which does not get that context, and keeps its own.
  expect(borders).toEqual(['0px', '1px']);
});

test('a wrapped title in a ghost Button starts where a short one does', async () => {
  const titles = ['Kick-off with the whole studio in Lisbon', 'Soup'];
  const children = titles.map(title => button(title, { variant: 'ghost' }));
  await stage.showNodes([{ type: 'Grid', columns: 6, children: [{ type: 'Column', children }] }]);
  const lines = await stage.page.locator('.kivo-button').evaluateAll(buttons =>
    buttons.flatMap(button => {
      // A Range over the label returns a rectangle for each line of text, so the left edge of
      // every wrapped line is measured, not just that of the button.
      const range = new Range();
      range.selectNodeContents(button.lastElementChild ?? button);
      return [...range.getClientRects()].map(({ left }) => Math.round(left));
    }),
  );
  // Two titles give more than two rectangles only if one has wrapped. Without this check, the
  // comparison below could pass without testing any wrapping.
  expect(lines.length).toBeGreaterThan(2);
  expect(new Set(lines).size).toBe(1);
});

test('after a Button has disabled itself, no key presses its neighbour, but Tab goes on there', async () => {
  await stage.showNodes([
    button('Save', { onClick: setState('saved', true), disabled: 'state.saved' }),
    button('Delete', { onClick: setState('deleted', true) }),
  ]);
  const { keyboard } = stage.page;
  await root().getByRole('button', { name: 'Save' }).click();
  // The keys must not be pressed before the click has taken effect and the button is disabled.
  await root().locator('button:disabled').waitFor();
  for (const key of ['Space', 'Enter']) await keyboard.press(key);
  // Neither Space nor Enter may have reached Delete, so `deleted` is still absent.
  expect(await stage.state()).toEqual({ saved: true });
  for (const key of ['Tab', 'Enter']) await keyboard.press(key);
  expect(await stage.state()).toEqual({ saved: true, deleted: true });
});

test('a Button ignores clicks while its actions run', async () => {
  const onClick: ActionList = [{ type: 'operation.call', operation: 'save', onError: 'silent' }];
  await stage.showNodes([button('Save', { onClick }), button('Never', { onClick, disabled: '!state.x' })]);
  const save = root().getByRole('button', { name: 'Save' });
  await save.dblclick();
  // The call is still waiting for `answer` here, which keeps the button busy. It must hold the
  // focus meanwhile, as the next check shows.
  await expect.poll(() => save.getAttribute('aria-busy')).toBe('true');
  expect(await save.evaluate(element => element === document.activeElement)).toBe(true);
  // A failed operation has to end the busy state just as a successful one would.
  answer.reject(new Error('full'));
  await expect.poll(() => save.getAttribute('aria-busy')).toBe(null);
  // A settled promise cannot be used again, so the second call needs a new one. It is resolved in
  // advance and lets that call finish without waiting.
  answer = Promise.withResolvers();
  answer.resolve();
  await save.press('Enter');
  // One call stems from the double click and one from Enter. Had the second click counted, there
  // would be three.
  await expect.poll(() => calls).toEqual(['save', 'save']);
  expect(await root().getByRole('button', { name: 'Never' }).isDisabled()).toBe(true);
});

test('Tabs switch by click and arrow key, and reset the state of their children', async () => {
  const combobox = { type: 'RichTextEditor', label: 'Notes' };
  await stage.showNodes([
    { type: 'Tabs', tabs: ['One', 'Two'].map(label => ({ label, children: [text(label), combobox] })) },
    { type: 'Tabs', tabs: [] },
  ]);
  const preview = root().getByRole('tab', { name: 'Preview' });
  const shown = () => root().getByRole('tabpanel').locator('p').first().textContent();
  await preview.click();
  await root().getByRole('tab', { name: 'One' }).press('ArrowRight');
  expect(await shown()).toBe('Two');
  // A locator is looked up anew on each use, so this finds the Preview tab in the panel now shown.
  // It is unselected, although the one in the first panel had been clicked.
  expect(await preview.getAttribute('aria-selected')).toBe('false');
  // Moving right from the last tab wraps around to the first.
  await stage.page.keyboard.press('ArrowRight');
  expect(await shown()).toBe('One');
});

test('a Stepper follows its bound step, canNext and onComplete', async () => {
  const onComplete: ActionList = [{ type: 'state.set', target: 'done', value: true }];
  const steps = ['A', 'B', 'C'].map(label => ({
    label,
    children: [text(`step ${label}`)],
    ...(label === 'B' && { canNext: 'state.ready' }),
  }));
  await stage.showNodes([{ type: 'Stepper', bindTo: 'wizard.step', steps, onComplete }]);
  const shown = () => root().locator('p').textContent();
  const press = (name: string) => root().getByRole('button', { name, exact: true }).click();
  // The text '2' counts as a number and 7 is limited to the last step, while a word, a negative
  // number and null lead to the first.
  for (const [stored, expected] of [
    ['2', 'step C'],
    [7, 'step C'],
    ['abc', 'step A'],
    [-1, 'step A'],
    [null, 'step A'],
  ] as const) {
    await stage.setState('wizard.step', stored);
    expect(await shown()).toBe(expected);
  }
  await press('Next');
  // Step B is the only one with a `canNext`, so Next stays disabled there until `state.ready` is
  // set.
  expect(await root().getByRole('button', { name: 'Next' }).isDisabled()).toBe(true);
  await stage.setState('ready', true);
  await press('Next');
  await press('Finish');
  // Finish runs `onComplete` but leaves the stored step at 2, the index of the last one.
  expect(await stage.state()).toEqual({ wizard: { step: 2 }, ready: true, done: true });
  await press('A');
  expect(await shown()).toBe('step A');
});
