import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { setState } from '#test/documents/actions.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
});
afterAll(() => stage.close());

const button = (label: string, props: object = {}) => ({ type: 'Button', label, ...props });
/** Clicks at once on whatever is there. Chromium counts such clicks to three, and begins again. */
async function clickFast(label: string, times: number): Promise<void> {
  const { page } = stage;
  const { x, y, width, height } = (await page.getByText(label, { exact: true }).boundingBox()) ?? expect.fail();
  await page.mouse.move(x + width / 2, y + height / 2);
  for (let click = 0; click < times; click++) {
    const clickCount = (click % 3) + 1;
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  }
}
const doubleClick = (label: string) => clickFast(label, 2);
const count = setState('count', '{{ state.count + 1 }}');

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
    [
      button('Open', { onClick: setState('open', true) }),
      { type: 'Modal', open: 'state.open', onClose: setState('open', false), children: [] },
    ],
    'Open',
    { open: true },
  ],
  [
    'does not finish with "Next"',
    [
      {
        type: 'Stepper',
        steps: ['One', 'Two'].map(label => ({ label, children: [] })),
        onComplete: setState('count', 9),
      },
    ],
    'Next',
    { count: 0 },
  ],
])('a double click %s', async (_title, nodes, label, expected) => {
  const state = { count: 0, rows: ['a', 'b', 'c'].map(id => ({ id })), named: ['x', 'y', 'z'].map(name => ({ name })) };
  await stage.showNodes(nodes, state);
  await doubleClick(label);
  expect(await stage.state()).toMatchObject(expected);
});

test('a fourth fast click on "Next" does not finish either', async () => {
  const steps = ['One', 'Two', 'Three', 'Four'].map(label => ({ label, children: [] }));
  await stage.showNodes([{ type: 'Stepper', steps, onComplete: count }], { count: 0 });
  await clickFast('Next', 4);
  expect(await stage.state()).toEqual({ count: 0 });
  await clickFast('Finish', 1);
  expect(await stage.state()).toEqual({ count: 1 });
});

test('further fast clicks go through the rows', async () => {
  await stage.showNodes([deletable('rows', 'id')], { rows: ['a', 'b', 'c', 'd', 'e'].map(id => ({ id })) });
  await clickFast('Delete a', 5);
  expect(await stage.state()).toMatchObject({ rows: [{ id: 'e' }] });
});

test('fast clicks neither answer nor close the dialog that they open', async () => {
  const rowActions = [{ label: 'Delete', confirm: true, onClick: count }];
  await stage.showNodes([{ type: 'Table', source: '{{ state.rows }}', rowActions }], { count: 0, rows: [{ id: 'a' }] });
  await stage.page.addStyleTag({
    content: 'dialog [type=submit] { position: fixed; inset: 0; height: 100%; width: 100% }',
  });
  await clickFast('Delete', 4);
  expect(await stage.state()).toMatchObject({ count: 0 });
  await clickFast('OK', 1);
  await expect.poll(stage.state).toMatchObject({ count: 1 });

  const modal = { type: 'Modal', open: 'state.open', onClose: setState('open', false), children: [] };
  await stage.showNodes([button('Open', { onClick: setState('open', true) }), modal]);
  await clickFast('Open', 3);
  expect(await stage.state()).toEqual({ open: true });
});

test('fast clicks add rows below the one that they are on', async () => {
  const copy = { label: 'Copy', onClick: setState('rows', '{{ state.rows.concat([{name: "x"}]) }}') };
  await stage.showNodes([{ type: 'Table', source: '{{ state.rows }}', rowActions: [copy] }], { rows: [{ name: 'x' }] });
  await clickFast('Copy', 3);
  expect((await stage.state()).rows).toHaveLength(4);
});

test('all fast clicks on a label count', async () => {
  await stage.showNodes([{ type: 'Checkbox', label: 'Done', bindTo: 'done' }]);
  await clickFast('Done', 3);
  expect(await stage.state()).toEqual({ done: true });
});

test('the key after a double click does not press what has moved under the pointer', async () => {
  await stage.showNodes([deletable('rows', 'id')], { rows: ['a', 'b', 'c'].map(id => ({ id })) });
  await doubleClick('Delete a');
  await stage.page.keyboard.press('Space');
  expect(await stage.state()).toEqual({ rows: [{ id: 'b' }, { id: 'c' }] });
});

test('a double click follows a link once', async () => {
  await stage.showNodes([{ type: 'Link', label: 'Report', to: '/report' }]);
  await doubleClick('Report');
  expect((await stage.received()).targets).toEqual(['/report']);
});

test('a window takes no click that ends a double click in another one', async () => {
  await stage.showNodes([button('+1', { onClick: count })], { count: 0 });
  const press = () => stage.page.getByRole('button', { name: '+1' }).click();
  await press();
  await stage.page.evaluate(() => {
    const last = JSON.parse(localStorage.getItem('kivo:last-press') ?? '');
    localStorage.setItem('kivo:last-press', JSON.stringify({ ...last, page: 'another', at: Date.now() }));
    window.dispatchEvent(new Event('blur'));
  });
  await press();
  expect(await stage.state()).toEqual({ count: 1 });
  await press();
  expect(await stage.state()).toEqual({ count: 2 });
});
