/*
 * Holds keys down in a real browser and checks that buttons and rows react once, that a question
 * stays unanswered, and that a text area still takes the repeats.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { setState } from '#test/documents/actions.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
});
afterAll(() => stage.close());

const count = setState('count', '{{ state.count + 1 }}');
const table = (props: object) => ({
  type: 'Table',
  source: '{{ [{ id: "a" }] }}',
  columns: [{ field: 'id' }],
  ...props,
});

async function hold(key: string, selector: string): Promise<void> {
  const { page } = stage;
  await page.locator(selector).focus();
  // Without a key up in between, Playwright marks each press after the first as a repeat, so this
  // is one press and three repeats.
  for (let press = 0; press < 4; press++) await page.keyboard.down(key);
  await page.keyboard.up(key);
}

test.each<[string, string, ComponentNode, string]>([
  ['Enter', 'a button', { type: 'Button', label: '+1', onClick: count }, 'button'],
  ['Enter', 'a table row', table({ onRowClick: count }), 'tbody tr'],
  ['Space', 'a table row', table({ onRowClick: count }), 'tbody tr'],
])('a held %s presses %s once', async (key, _title, node, selector) => {
  await stage.showNodes([node], { count: 0 });
  await hold(key, selector);
  expect(await stage.state()).toEqual({ count: 1 });
});

test('a held Enter does not answer the question that it brings up', async () => {
  await stage.showNodes([table({ rowActions: [{ label: 'Delete', confirm: true, onClick: count }] })]);
  await hold('Enter', 'tbody button');
  // A repeat that got through to the dialog could have closed it.
  expect(await stage.page.getByRole('alertdialog').count()).toBe(1);
});

test('a held Enter adds lines to a text', async () => {
  await stage.showNodes([{ type: 'Textarea', label: 'Text', bindTo: 'text' }]);
  // All four presses count here, as the guard leaves text areas alone: one line break each.
  await hold('Enter', 'textarea');
  expect(await stage.state()).toEqual({ text: '\n\n\n\n' });
});
