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
const control = (name: string) => stage.page.getByRole('button', { name, exact: true });
/** The label of the focused control, or the whole page's text. */
const focused = () =>
  stage.page.evaluate(() => {
    const { labels, textContent } = document.activeElement as HTMLInputElement;
    return labels?.[0]?.textContent ?? textContent;
  });

const ROWS = ['a', 'b', 'c'].map(id => ({ id }));
const DELETE = {
  type: 'Table',
  source: '{{ state.rows }}',
  rowActions: [
    { label: 'Delete {{ this.id }}', onClick: setState('rows', '{{ state.rows.filter(this.id != state.gone) }}') },
  ],
};

test.each<[string, ComponentNode[], string[], string]>([
  ['the last page', [{ type: 'Table', source: '{{ state.rows }}', pageSize: 2 }, button('After')], ['Next'], 'Prev'],
  [
    'the first page',
    [button('Before'), { type: 'Table', source: '{{ state.rows }}', pageSize: 2 }],
    ['Next', 'Prev'],
    'Next',
  ],
  [
    'the last step',
    [
      {
        type: 'Stepper',
        steps: [
          { label: 'One', children: [] },
          { label: 'Two', canNext: 'false', children: [] },
        ],
      },
    ],
    ['Next'],
    'Back',
  ],
  [
    'a button that disables itself',
    [
      { type: 'TextInput', label: 'Item', bindTo: 'item' },
      button('Add', { disabled: '!state.item', onClick: setState('item', '') }),
      button('Delete all'),
    ],
    ['Add'],
    'Item',
  ],
  [
    'a button that is replaced',
    [
      button('Before'),
      button('Start', { showIf: '!state.on', onClick: setState('on', true) }),
      button('Stop', { showIf: 'state.on' }),
      button('After'),
    ],
    ['Start'],
    'Stop',
  ],
  ['a deleted row', [button('Before'), DELETE, button('After')], ['Delete b'], 'Delete c'],
  ['the deleted last row', [button('Before'), DELETE, button('After')], ['Delete c'], 'Delete b'],
])('at %s the focus moves on', async (_, nodes, presses, expected) => {
  await stage.showNodes(nodes, { rows: ROWS, item: 'x', gone: presses[0]?.at(-1) });
  for (const name of presses) await control(name).press('Enter');
  await expect.poll(focused).toBe(expected);
});

test('of two controls that are lost in one frame, the last decides where the focus goes', async () => {
  const start = button('Start', { showIf: '!state.on', onClick: setState('on', true) });
  await stage.showNodes([start, button('Stop', { showIf: 'state.on' }), DELETE], { rows: ROWS, gone: 'c' });
  await stage.page.evaluate(async () => {
    for (const name of ['Start', 'Delete c']) {
      const control = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name);
      control?.focus();
      control?.click();
      await new Promise(resolve => setTimeout(resolve));
    }
  });
  await expect.poll(focused).toBe('Delete b');
});

test('closing a dialog that no control has opened leaves the focus on the page', async () => {
  const { page } = stage;
  const close = button('Close it', { onClick: setState('open', false) });
  await stage.showNodes([button('Before'), { type: 'Modal', open: 'state.open', children: [close] }, button('After')], {
    open: true,
  });
  await control('Close it').press('Enter');
  await expect.poll(() => page.evaluate(() => document.activeElement?.localName)).toBe('main');
});

test('a held key does not press the successor too', async () => {
  const { page } = stage;
  const count = setState('count', '{{ state.count + 1 }}');
  await stage.showNodes(
    [button('Once', { showIf: 'state.count == 0', onClick: count }), button('More', { onClick: count })],
    { count: 0 },
  );
  await control('Once').focus();
  await page.keyboard.down('Enter');
  await expect.poll(focused).toBe('More');
  await page.keyboard.down('Enter');
  expect(await stage.state()).toEqual({ count: 1 });
  await page.keyboard.up('Enter');
  await page.keyboard.press('Enter');
  expect(await stage.state()).toEqual({ count: 2 });
});

test('a click beside the controls still takes the focus from them', async () => {
  const { page } = stage;
  await stage.showNodes([{ type: 'TextInput', label: 'Item' }, { type: 'Text', content: 'Beside' }, button('After')]);
  await page.getByRole('textbox').focus();
  await page.getByText('Beside').click();
  await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
  expect(await page.evaluate(() => document.activeElement?.matches('input, button'))).toBe(false);
});
