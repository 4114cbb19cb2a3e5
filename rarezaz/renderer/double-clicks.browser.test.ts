/*
 * Tries out the double click guard in a real browser. The presses go through the DevTools
 * protocol, which lets each carry a made-up time, and the tests then compare the app's state with
 * the number of clicks that should have got through. All tests share one page and one clock, so
 * `click` by default leaves a long pause before its first press, which keeps it apart from the
 * test before.
 */
import type { CDPSession } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { setState } from '#test/documents/actions.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
let input: CDPSession;
beforeAll(async () => {
  stage = await openAppStage();
  input = await stage.page.context().newCDPSession(stage.page);
});
afterAll(() => stage.close());

/**
 * Only moves forward. It starts at the real time because the guard compares times since the epoch,
 * which the protocol takes in seconds.
 */
let now = Date.now();
/** Clicks on whatever is there, at these intervals. The events carry the time, so the test doesn't wait for it. */
async function click(label: string, times: number, interval: number, pause = 10_000): Promise<void> {
  const target = stage.page.getByText(label, { exact: true });
  // Measured once, before the first press, so that the later ones hit the same place even if
  // something else is there by then.
  const { x, y, width, height } = (await target.boundingBox()) ?? expect.fail();
  // The first press has a count of 2 as well: the guard goes by time and place, and only treats a
  // count of 0 differently, as a click by key or script.
  const place = { x: x + width / 2, y: y + height / 2, button: 'left', clickCount: 2 } as const;
  now += pause;
  for (let click = 0; click < times; click++) {
    // Also runs before the first press. With a pause of 0 and an interval of 200, that press comes
    // 200 ms after the last one of the previous call.
    now += interval;
    const event = { ...place, timestamp: now / 1000 };
    await input.send('Input.dispatchMouseEvent', { ...event, type: 'mousePressed' });
    await input.send('Input.dispatchMouseEvent', { ...event, type: 'mouseReleased' });
  }
}
/**
 * 200 ms is well within the guard's limit of 350 ms.
 */
const clickFast = (label: string, times: number) => click(label, times, 200);
const doubleClick = (label: string) => clickFast(label, 2);

const button = (label: string, props: object = {}) => ({ type: 'Button', label, ...props });
/**
 * A list of actions, which can be spread into a longer one. The count shows how many clicks got
 * through.
 */
const count = setState('count', '{{ state.count + 1 }}');
const modal = (children: ComponentNode[] = []) => ({
  type: 'Modal',
  open: 'state.open',
  onClose: setState('open', false),
  children,
});
/**
 * With two steps, one click on "Next" leads to the last, and another at the same place completes
 * it.
 */
const stepper = { type: 'Stepper', steps: ['One', 'Two'].map(label => ({ label, children: [] })), onComplete: count };

/** A table whose rows can be deleted. */
const deletable = (rows: string, field: string) => ({
  type: 'Table',
  source: `{{ state.${rows} }}`,
  rowActions: [
    {
      label: `Delete {{ this.${field} }}`,
      onClick: [
        { type: 'assign', target: '$.gone', value: `{{ this.${field} }}` },
        ...setState(rows, `{{ state.${rows}.filter(this.${field} != $.gone) }}`),
      ],
    },
  ],
});
/**
 * Makes new rows for each test. Those in `named` have no `id`.
 */
const state = () => ({
  count: 0,
  rows: ['a', 'b', 'c'].map(id => ({ id })),
  named: ['x', 'y', 'z'].map(name => ({ name })),
});

// Deleting "a" moves "b" under the pointer, so a second click that got through would leave only
// "c". With a `pageSize` of 2, "z" moves up when "x" goes, and the page still shows two rows.
test.each<[string, ComponentNode[], string, object]>([
  ['repeats what the same button does', [button('+1', { onClick: count })], '+1', { count: 2 }],
  ['ticks and unticks by the label', [{ type: 'Checkbox', label: 'Done', bindTo: 'done' }], 'Done', { done: false }],
  ['deletes one row', [deletable('rows', 'id')], 'Delete a', { rows: [{ id: 'b' }, { id: 'c' }] }],
  [
    'deletes one row without an id',
    [deletable('named', 'name')],
    'Delete x',
    { named: [{ name: 'y' }, { name: 'z' }] },
  ],
  [
    'deletes one row without an id, though the page stays full',
    [{ ...deletable('named', 'name'), pageSize: 2 }],
    'Delete x',
    { named: [{ name: 'y' }, { name: 'z' }] },
  ],
  [
    'leaves open the dialog that it opens',
    [button('Open', { onClick: setState('open', true) }), modal()],
    'Open',
    { open: true },
  ],
  ['does not finish with "Next"', [stepper], 'Next', { count: 0 }],
])('a double click %s', async (_title, nodes, label, expected) => {
  await stage.showNodes(nodes, state());
  await doubleClick(label);
  expect(await stage.state()).toMatchObject(expected);
});

test.each<[string, ComponentNode, string, object]>([
  ['delete a row each', deletable('rows', 'id'), 'Delete a', { rows: [{ id: 'c' }] }],
  [
    'delete a row each in a dialog',
    modal([{ ...deletable('rows', 'id'), pageSize: 1 }]),
    'Delete a',
    { rows: [{ id: 'c' }] },
  ],
  ['go on and finish', stepper, 'Next', { count: 1 }],
])('two clicks within half a second %s', async (_title, node, label, expected) => {
  // `open` is for the case with the dialog, which has to be there from the start.
  await stage.showNodes([node], { ...state(), open: true });
  // 400 ms is over the limit, so the second click counts for whatever has moved to this place: it
  // deletes "b" after "a".
  await click(label, 2, 400);
  expect(await stage.state()).toMatchObject(expected);
});

test('fast clicks neither answer nor close the dialog that they open', async () => {
  const rowActions = [{ label: 'Delete', confirm: true, onClick: count }];
  await stage.showNodes([{ type: 'Table', source: '{{ state.rows }}', rowActions }], { count: 0, rows: [{ id: 'a' }] });
  // Stretches the dialog's submit button over the window, so that the clicks after the first are
  // sure to land on it.
  await stage.page.addStyleTag({
    content: 'dialog [type=submit] { position: fixed; inset: 0; height: 100%; width: 100% }',
  });
  // The third click comes 400 ms after the first, and is still dropped: a dropped press is
  // recorded too, so the limit runs from the latest one.
  await clickFast('Delete', 4);
  expect(await stage.state()).toMatchObject({ count: 0 });
  await clickFast('OK', 1);
  await expect.poll(stage.state).toMatchObject({ count: 1 });

  await stage.showNodes([button('Open', { onClick: setState('open', true) }), modal()]);
  await clickFast('Open', 3);
  expect(await stage.state()).toEqual({ open: true });
});

test('fast clicks add rows below the one that they are on', async () => {
  const copy = { label: 'Copy', onClick: setState('rows', '{{ state.rows.concat([{name: "x"}]) }}') };
  await stage.showNodes([{ type: 'Table', source: '{{ state.rows }}', rowActions: [copy] }], { rows: [{ name: 'x' }] });
  // The new rows come below, so the same button stays under the pointer and each click counts: 1 +
  // 3 = 4 rows.
  await clickFast('Copy', 3);
  expect((await stage.state()).rows).toHaveLength(4);
});

test('all fast clicks on a label count', async () => {
  await stage.showNodes([{ type: 'Checkbox', label: 'Done', bindTo: 'done' }]);
  // On, off, on: if one click were dropped, the box would end up unticked.
  await clickFast('Done', 3);
  expect(await stage.state()).toEqual({ done: true });
});

test('a button takes both clicks though it was disabled and a field had the focus in between', async () => {
  const name = { type: 'TextInput', label: 'Name', bindTo: 'name' };
  // A click empties the name, which disables the button until the field is filled again.
  const add = button('Add', { disabled: '!state.name', onClick: [...count, ...setState('name', '')] });
  await stage.showNodes([name, add], { count: 0 });
  // The second round's click comes 200 ms after the first round's, so it counts only if the guard
  // still knows this button as the one that took the last click.
  for (const pause of [10_000, 0]) {
    await stage.page.getByLabel('Name').fill('Tea');
    await click('Add', 1, 200, pause);
  }
  expect(await stage.state()).toMatchObject({ count: 2 });
});

test('the key after a double click does not press what has moved under the pointer', async () => {
  await stage.showNodes([deletable('rows', 'id')], state());
  await doubleClick('Delete a');
  // If the dropped press had given the focus to the "Delete" of "b", Space would now delete that
  // row too.
  await stage.page.keyboard.press('Space');
  expect(await stage.state()).toMatchObject({ rows: [{ id: 'b' }, { id: 'c' }] });
});

test('a double click follows a link once', async () => {
  await stage.showNodes([{ type: 'Link', label: 'Report', to: '/report' }]);
  // Both presses are on the same control, which would be enough for a "+1" button, but a link
  // takes only the first.
  await doubleClick('Report');
  expect((await stage.received()).targets).toEqual(['/report']);
});

test('a window takes no click that ends a double click in another one', async () => {
  await stage.showNodes([button('+1', { onClick: count })], { count: 0 });
  await clickFast('+1', 1);
  // Presses count for all windows, so this one stands for the other window's. Playwright gives its pages a lasting focus.
  await stage.page.evaluate(() => globalThis.dispatchEvent(new Event('blur')));
  // Only 200 ms after the last press, and the blur has made the guard forget which control took
  // it, so this one is dropped.
  await click('+1', 1, 200, 0);
  expect(await stage.state()).toEqual({ count: 1 });
  // After the usual pause, the button works again.
  await clickFast('+1', 1);
  expect(await stage.state()).toEqual({ count: 2 });
});
