/*
 * Checks modals, tooltips, accordions, carousels, key bindings and ticks in a real browser page,
 * where focus, stacking and clipping can be observed. The tests share one stage: each puts its own
 * nodes on it, acts through keyboard, mouse or state, and compares the resulting state or the
 * geometry of the page. Many actions are counters, so a key that fires twice or not at all shows
 * up as a wrong number. A test that stops the clock must resume it for those that follow.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { increment, setState } from '#test/documents/actions.ts';
import { seriousAccessibilityFindings } from '#test/support/pages/accessibility.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';
import { stopClock } from '#test/support/pages/page.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
});
afterAll(() => stage.close());

const text = (content: string): ComponentNode => ({ type: 'Text', content });
const button = (name: string) => stage.page.getByRole('button', { name, exact: true });
const press = (key: string) => stage.page.keyboard.press(key);
/**
 * The label goes before the text, as the close button of a modal shows only a "×".
 */
const focused = () =>
  stage.page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);

/**
 * The name serves as title and as state key: `state.<name>` opens the modal and closing it writes
 * `false` there, so the final state tells which modals were closed.
 */
const modal = (name: string, ...children: ComponentNode[]): ComponentNode => ({
  type: 'Modal',
  title: name,
  open: `state.${name}`,
  onClose: setState(name, false),
  children,
});

/** The title of the modal that the pointer would hit. */
const topModal = () =>
  stage.page.evaluate(
    () => document.elementFromPoint(1, 1)?.closest('[role=dialog]')?.querySelector('h2')?.textContent,
  );

test('the modal opened last is on top and takes Escape, also from a key binding of the page', async () => {
  const binding = { type: 'KeyListener', keys: { Escape: increment('escapes') } };
  // `a` comes first in the list but opens last, so document order alone would put the wrong one on
  // top. The text in `b` reads `state.a`, so `b` renders again when `a` opens, and that must not
  // win Escape back for it.
  await stage.showNodes([modal('a'), modal('b', text('{{ state.a }}')), binding], { b: true });
  await stage.setState('a', true);
  // The first two presses close `a` and then `b`. Only the third, with no modal left, reaches the
  // page's own binding, hence `escapes: 1`.
  for (const expected of ['a', 'b', undefined]) {
    await expect.poll(topModal).toBe(expected);
    await press('Escape');
  }
  expect(await stage.state()).toEqual({ a: false, b: false, escapes: 1 });
});

test('a nested modal that is open from the start is above its parent', async () => {
  await stage.showNodes([modal('outer', modal('inner'))], { outer: true, inner: true });
  await expect.poll(topModal).toBe('inner');
  await press('Escape');
  // With the inner modal gone, this corner belongs to the outer one's backdrop, and a click there
  // closes it.
  await stage.page.mouse.click(1, 1);
  expect(await stage.state()).toEqual({ outer: false, inner: false });
});

test('a modal traps the focus and restores it', async () => {
  const form = modal(
    'form',
    { type: 'TextInput', bindTo: 'name' },
    { type: 'Button', label: 'Save' },
    { type: 'Button', label: 'Off', disabled: 'true' },
  );
  await stage.showNodes([{ type: 'Button', label: 'Open', onClick: setState('form', true) }, form]);
  await button('Open').press('Enter');
  // The focus first goes to the input, although the close button comes before it in the panel.
  await stage.page.locator('input:focus').waitFor();
  const stops = [];
  // From the input, Tab reaches Save. The next Tab skips the disabled Off and wraps round to
  // Close, Shift+Tab wraps back to Save, and Escape returns the focus to the button that opened
  // the modal.
  for (const key of ['Tab', 'Tab', 'Shift+Tab', 'Escape']) {
    await press(key);
    stops.push(await focused());
  }
  expect(stops).toEqual(['Save', 'Close', 'Save', 'Open']);
});

test("a modal doesn't open the list of its first field, and Escape closes an open list first", async () => {
  await stage.showNodes([modal('form', { type: 'Combobox', options: ['a'] })], { form: true });
  // The count below means something only once the focus has arrived, since that is what could open
  // the list.
  await stage.page.locator('.kivo-modal:focus-within').waitFor();
  const list = stage.page.getByRole('listbox');
  expect(await list.count()).toBe(0);
  await stage.page.getByRole('combobox').click();
  await list.waitFor();
  await press('Escape');
  await list.waitFor({ state: 'detached' });
  // The first Escape was used up by the list, so the modal is still open.
  expect(await stage.state()).toEqual({ form: true });
  await press('Escape');
  expect(await stage.state()).toEqual({ form: false });
});

test('a modal, a progress bar and a select have accessible names without a title or label', async () => {
  const children = [
    { type: 'Progress' },
    { type: 'Progress', value: 40, label: '{{ state.missing }}' },
    { type: 'Select', options: ['a'], placeholder: 'Pick one' },
  ];
  // The missing state leaves the title empty, so the dialog has to fall back to its translated
  // name.
  await stage.showNodes([{ ...modal('A', ...children), title: '{{ state.missing }}' }], { A: true });
  await stage.page.getByRole('dialog', { name: 'Dialog' }).waitFor();
  expect(await seriousAccessibilityFindings(stage.page)).toEqual([]);
});

test('in a preview a modal leaves the focus and Escape to the screen around it', async () => {
  const children = [{ type: 'Button', label: 'Open', onClick: setState('form', true) }, modal('form')];
  await stage.show({ pages: { home: { type: 'Page', children } } }, { mode: 'builder-preview' });
  await button('Open').press('Enter');
  await press('Escape');
  // The modal is visible, yet the focus stayed on the button behind it and Escape didn't close it.
  expect([await topModal(), await focused()]).toEqual(['form', 'Open']);
  expect(await stage.page.getByRole('main').count()).toBe(0);
});

test('a tooltip shows on focus, on its side, and is not clipped by a scrolling parent', async () => {
  const tooltip = { type: 'Tooltip', content: 'Tip', side: 'bottom', children: [text('Trigger')] };
  // `maxHeight` makes the column a scrolling area, which would cut off a tooltip positioned inside
  // it.
  await stage.showNodes([{ type: 'Column', maxHeight: 'sm', children: [tooltip] }]);
  const tip = stage.page.getByRole('tooltip');
  expect(await tip.count()).toBe(0);
  await stage.page.locator('[aria-describedby]').focus();
  const gap = await tip.evaluate((element: HTMLElement) => {
    const { x, y, width } = element.getBoundingClientRect();
    // `elementFromPoint` passes over elements that ignore the pointer, so the tooltip must accept
    // it for this check.
    element.style.pointerEvents = 'auto';
    const isVisible = document.elementFromPoint(x + width / 2, y + 10) === element;
    // Gives `false` when the tooltip is clipped or covered, and otherwise its distance in pixels
    // below the trigger. One comparison with 6 thus checks visibility, side and gap.
    return isVisible && y - (element.parentElement as HTMLElement).getBoundingClientRect().bottom;
  });
  expect(gap).toBe(6);
});

test('a tooltip moves to where the window has room', async () => {
  const tooltip = { type: 'Tooltip', content: 'All that this button does', children: [text('?')] };
  const toolbar = [{ type: 'Toolbar', children: [tooltip] }];
  const statusBar = [{ type: 'StatusBar', children: [{ ...tooltip, side: 'left' }] }];
  await stage.showNodes([{ type: 'WindowShell', toolbar, statusBar, children: [] }]);
  // One trigger sits in the toolbar and the other in the status bar, where the tooltip asks for
  // the left side. In both places the whole box must lie within the window.
  for (const trigger of await stage.page.locator('[aria-describedby]').all()) {
    await trigger.focus();
    const isInside = await trigger.getByRole('tooltip').evaluate(tip => {
      const { left, top, right, bottom } = tip.getBoundingClientRect();
      return left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
    });
    expect(isInside).toBe(true);
  }
});

// In single mode opening B closes A, while `multiple` keeps both. Index 2 matches neither of the
// two items, so nothing is open at the start.
test.each([
  [{ defaultOpen: 0 }, ['A', 'B', '']],
  [{ defaultOpen: 0, multiple: true }, ['A', 'AB', 'A']],
  [{ defaultOpen: 2 }, ['', 'B', '']],
])('an accordion with %j mounts %j as its second header is pressed twice', async (props, expected) => {
  const items = ['A', 'B'].map(name => ({ label: `Show ${name}`, children: [text(name)] }));
  await stage.showNodes([{ type: 'Accordion', items, ...props }]);
  const mounted = [];
  // Reads before it clicks, so three readings cover the state at the start and after each of two
  // presses.
  for (const _ of expected) {
    mounted.push((await stage.page.locator('.kivo-text').allTextContents()).join(''));
    await button('Show B').click();
  }
  expect(mounted).toEqual(expected);
});

test('key bindings follow their options, and an invalid combination leaves the others bound', async () => {
  const { keyboard } = stage.page;
  // `Shift` alone is the invalid combination: its counter must be absent from the final state.
  const keys = {
    Shift: increment('never'),
    'Ctrl+S': increment('saved'),
    a: { onKeyDown: increment('down'), onKeyUp: increment('up'), allowRepeat: true },
    b: increment('once'),
    c: { onKeyDown: increment('inField'), ignoreEditable: false },
  };
  await stage.showNodes([
    { type: 'KeyListener', keys, showIf: '!state.off' },
    { type: 'TextInput', bindTo: 'typed' },
  ]);
  await press('Control+s');
  // The second `down` without an `up` is a key repeat. `a` allows it and counts 2, while `b`
  // counts 1.
  for (const key of ['a', 'b']) {
    await keyboard.down(key);
    await keyboard.down(key);
    await keyboard.up(key);
  }
  // In a text field `b` is left to typing, but `c` also fires because it sets `ignoreEditable:
  // false`. Both letters still arrive in the field.
  await stage.page.getByRole('textbox').pressSequentially('bc');
  await stage.setState('off', true);
  // The listener is hidden by now, so `inField` stays at 1.
  await press('c');
  expect(await stage.state()).toEqual({ saved: 1, down: 2, up: 1, once: 1, inField: 1, typed: 'bc', off: true });
});

test("a bound key is the app's, even on the control that was clicked last, but not in an open dialog", async () => {
  const rows = ['a', 'b', 'c'].map(id => ({ id }));
  const choices = { items: rows.map(({ id }) => ({ label: `Pick ${id}`, value: id })), bindTo: 'picked' };
  const rowActions = [{ label: 'Drop', confirm: true, onClick: increment('dropped') }];
  // These are the keys that lists, radio groups, tabs and buttons would normally handle
  // themselves.
  const keys = Object.fromEntries(['ArrowDown', 'ArrowRight', 'Space'].map(key => [key, increment('moves')]));
  await stage.showNodes(
    [
      { type: 'KeyListener', keys },
      { type: 'SourceList', ...choices },
      { type: 'RadioGroup', variant: 'chips', options: ['One', 'Two'], bindTo: 'chip' },
      { type: 'Tabs', tabs: ['Day', 'Week'].map(label => ({ label, children: [text(`The ${label}`)] })) },
      { type: 'Table', source: '{{ state.rows }}', onRowClick: increment('clicks'), rowActions },
    ],
    { rows },
  );
  const clicked = ['option', 'radio', 'tab', 'row'] as const;
  // Each click selects the second element of its role and leaves that control as the one used
  // last.
  for (const role of clicked) {
    await stage.page.getByRole(role).nth(1).click();
    // Also while it is held: a button is pressed when the key is released.
    await stage.page.keyboard.down('Space');
    // Space is still held, so its press here starts as a repeat and doesn't count. Each control
    // adds three moves: Space, ArrowDown and ArrowRight, 12 in all.
    for (const key of ['ArrowDown', 'ArrowRight', 'Space']) await press(key);
  }
  // The clicked choices are unchanged and `clicks` is still 1, so no key reached the controls.
  expect(await stage.state()).toEqual({ rows, picked: 'b', chip: 'Two', clicks: 1, moves: 3 * clicked.length });
  await stage.page.getByText('The Week').waitFor();

  await button('Drop').first().click();
  // In the confirmation dialog the same keys work the dialog: Space presses the focused button,
  // which drops the row, and `moves` doesn't grow.
  for (const key of ['ArrowDown', 'Tab', 'Space']) await press(key);
  await expect.poll(async () => (await stage.state()).dropped).toBe(1);
  expect((await stage.state()).moves).toBe(3 * clicked.length);
});

test('a tick runs only while its modal is open, and re-rendering does not restart its period', async () => {
  const { clock } = stage.page;
  await stopClock(stage.page);
  // `showIf` holds for every value used below. It is there to make the tick depend on `other`, so
  // that each write renders it again.
  const tick = { type: 'Tick', intervalMs: 1000, actions: increment('ticks'), showIf: 'state.other != 9' };
  await stage.showNodes([modal('shown', tick)]);
  // The modal is open for four steps of 600 ms, 2400 ms in total, which gives ticks at 1000 and
  // 2000. If rendering restarted the period, no step would be long enough for a single tick.
  for (const [path, value] of [
    ['other', 0],
    ['shown', true],
    ['other', 1],
    ['other', 2],
    ['other', 3],
    ['shown', false],
    ['other', 4],
  ] as const) {
    await stage.setState(path, value);
    await clock.runFor(600);
  }
  expect((await stage.state()).ticks).toBe(2);
  // The stage is shared, so a stopped clock would hold up timers in later tests.
  await clock.resume();
});

test('a carousel wraps in both directions, and moving by hand does not restart its timer', async () => {
  const { page } = stage;
  await stopClock(page);
  await stage.showNodes([{ type: 'Carousel', autoplay: true, children: ['A', 'B', 'C'].map(text) }]);
  // Slides out of view are inert, so this finds the text of the current one.
  const current = () => page.locator(':not([inert]) > .kivo-text').textContent();
  await page.clock.runFor(3000);
  // Going back from A, the first slide, wraps to C. The timer then wraps forwards from C to A.
  await button('Previous slide').click();
  expect(await current()).toBe('C');
  await page.clock.runFor(1000);
  await expect.poll(current).toBe('A');
  const dot = await button('Go to slide 2').boundingBox();
  // Checks that a dot can be hit in an area of at least 24 by 24 pixels; a missing box counts as
  // 0.
  expect(Math.min(dot?.width ?? 0, dot?.height ?? 0)).toBeGreaterThanOrEqual(24);
  await button('Go to slide 2').click();
  expect(await current()).toBe('B');

  // A single slide has nowhere to move to, so no arrows or dots are drawn.
  await stage.showNodes([{ type: 'Carousel', children: [text('Only')] }]);
  expect(await page.getByRole('button').count()).toBe(0);
  await page.clock.resume();
});

test('the arrows and dots of a carousel cover pictures, but no text', async () => {
  const picture = { type: 'Image', src: 'data:,', width: '100%', height: 600 };
  await stage.showNodes([{ type: 'Carousel', children: [text('words '.repeat(300)), picture] }]);
  // Counts the buttons whose box overlaps that of the slide; boxes that merely touch don't count.
  const covered = (slide: string) =>
    stage.page.locator(slide).evaluate(element => {
      const { left, right, top, bottom } = element.getBoundingClientRect();
      return [...document.querySelectorAll('button')].filter(button => {
        const box = button.getBoundingClientRect();
        return box.left < right && box.right > left && box.top < bottom && box.bottom > top;
      }).length;
    });
  expect(await covered('.kivo-text')).toBe(0);
  await button('Go to slide 2').click();
  // Two arrows and a dot for each of the two slides.
  await expect.poll(() => covered('img')).toBe(4);
});

test('a carousel does not clip the option list of a slide', async () => {
  const combobox = { type: 'Combobox', bindTo: 'x', options: ['a', 'b', 'c', 'd'] };
  await stage.showNodes([{ type: 'Carousel', children: [combobox, text('B')] }]);
  await stage.page.getByRole('combobox').focus();
  // The last option reaches furthest down, so it would be the first to be cut off. The point is 10
  // pixels inside it and must hit the option itself.
  const isOnTop = await stage.page.getByRole('option', { name: 'd' }).evaluate(option => {
    const { x, y } = option.getBoundingClientRect();
    return document.elementFromPoint(x + 10, y + 10) === option;
  });
  expect(isOnTop).toBe(true);
});
