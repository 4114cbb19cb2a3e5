import { expect, onTestFinished, test } from 'vitest';
import { openAppStage } from '#test/support/pages/app-stage.ts';

test('a Combobox keeps what was typed, and stays closed, when the window loses and regains the focus', async () => {
  const { page, showNodes, close } = await openAppStage();
  onTestFinished(close);
  await showNodes([{ type: 'Combobox', label: 'Fruit', bindTo: 'fruit', options: ['Apple', 'Banana'] }]);
  const field = page.getByRole('combobox');
  // As Chromium reports it. Playwright gives its pages a lasting focus.
  const switchWindows = () =>
    field.evaluate(async element => {
      element.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
      await new Promise(resolve => setTimeout(resolve, 200));
      element.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
    });
  await field.fill('Ban');
  await switchWindows();
  expect(await field.inputValue()).toBe('Ban');
  await field.press('Escape');
  await switchWindows();
  expect(await page.getByRole('listbox').count()).toBe(0);
});
