/*
 * Runs the question and thinking blocks in a real browser page and checks what a user would see.
 * Both tests share one page, opened once, and draw into it through `window.tested`, which also
 * records the submitted answers. The question test settles those submissions by hand, and the
 * thinking test moves a stopped clock forward, so neither depends on real delays.
 */
import type { ReactNode } from 'react';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { QuestionBlock } from '#platform/agent/transcript-blocks.ts';
import { openTestPage, stopClock, type TestPage } from '#test/support/pages/page.ts';
import type * as BlocksPage from '#test/support/pages/transcript-blocks-page.tsx';
import type { ThinkingBlockProps } from './thinking-block.tsx';

/**
 * Types only. The object exists in the browser page, and code reaches it from inside
 * `page.evaluate`.
 */
declare const window: { tested: typeof BlocksPage & { render: (node: ReactNode) => void } };

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('transcript-blocks-page');
});
afterAll(() => opened.close());

/**
 * Collapses line breaks and runs of spaces, so the expectations don't depend on the layout.
 */
const shownText = async () => (await opened.page.locator('#root').innerText()).replace(/\s+/g, ' ');

test('a question form submits picks in pick order, recovers from a failure, and turns into the answers', async () => {
  const { page } = opened;
  // The callback runs in the browser and can't see variables of the test, so the block is passed
  // as an argument.
  const show = (block: QuestionBlock) =>
    page.evaluate(block => window.tested.render(window.tested.question(block)), block);
  const questions = [
    { question: 'Size?', options: [{ label: 'Small' }, { label: 'Large' }] },
    { question: 'Extras?', multiSelect: true, options: [{ label: 'A' }, { label: 'B' }, { label: 'C' }] },
  ];
  // "answered" without answers still counts as pending.
  const block: QuestionBlock = { kind: 'question', questionId: 'q1', questions, status: 'answered' };
  await show(block);
  const pick = (group: string, label: string) =>
    page.getByRole('group', { name: group }).getByText(label, { exact: true }).click();
  const submit = page.getByRole('button');

  // Size takes a single answer, so Large replaces Small. Submit stays disabled because Extras has
  // no answer yet.
  for (const label of ['Small', 'Large']) await pick('Size?', label);
  expect(await submit.isDisabled()).toBe(true);
  // The second click on C removes it, leaving B, A and then Other. Picking Other also focuses its
  // text field, which is where the typing below goes.
  for (const label of ['C', 'B', 'A', 'C', 'Other']) await pick('Extras?', label);
  // Blank text doesn't complete the Other choice, and Enter can't submit a form whose submit
  // button is disabled.
  await page.keyboard.type('  \n');
  expect(await submit.isDisabled()).toBe(true);
  await page.keyboard.type('x ');
  // What is filled in outlives the view, until it is sent.
  await page.evaluate(() => window.tested.render(null));
  await show(block);
  await page.getByRole('textbox').press('Enter');
  // B comes before A as picked, and the typed spaces around x are trimmed.
  const answers = { 'Size?': 'Large', 'Extras?': 'B, A, x' };
  expect(await page.evaluate(() => window.tested.submissions.map(({ args }) => args))).toEqual([['q1', answers]]);
  expect([await submit.innerText(), await page.getByRole('textbox').isDisabled()]).toEqual(['Sending…', true]);

  await page.evaluate(() => window.tested.submissions[0]?.reject(new Error('Offline')));
  await page.getByRole('alert').getByText('Offline').waitFor();
  // The second attempt clears the error and sends the same input, without filling anything in
  // again.
  await submit.click();
  await page.getByRole('alert').waitFor({ state: 'detached' });

  await page.evaluate(() => window.tested.submissions[1]?.resolve());
  // After a successful submission, no draft may be left to turn up again.
  expect(await page.evaluate(() => localStorage.getItem('kivo.unsent'))).toBe('[]');

  await show({ ...block, answers });
  expect(await shownText()).toBe('Size? Large Extras? B, A, x');
});

test('a thinking block types while it streams, then shows the measured or stored time', async () => {
  const { page } = opened;
  await stopClock(page);
  const show = (props: Partial<ThinkingBlockProps>) =>
    page.evaluate(
      props => window.tested.render(window.tested.thinking({ text: 'abcdefghij', streaming: false, ...props })),
      props,
    );
  await show({});
  // Without streaming or a stored duration there is no time to show, and the text stays collapsed.
  expect(await shownText()).toBe('💭 Done thinking');
  await show({ streaming: true });
  await page.clock.runFor(100);
  // After 100 ms only the first four of the ten letters have been typed.
  await expect.poll(shownText).toBe('💭 Thinking 0s abcd');
  await page.clock.runFor(2900);
  await expect.poll(shownText).toBe('💭 Thinking 3s abcdefghij');
  await show({});
  // Another 5 seconds pass, but the time stays at the 3 seconds measured during streaming.
  await page.clock.runFor(5000);
  expect(await shownText()).toBe('💭 Done thinking · Thought for 3s');
  // The stored 65,400 ms takes precedence over the measured 3 seconds.
  await show({ durationMs: 65_400, showFull: true });
  expect(await shownText()).toBe('💭 Done thinking · Thought for 1m 5s abcdefghij');
  await page.clock.resume();
});
