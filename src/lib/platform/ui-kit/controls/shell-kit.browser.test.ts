/*
 * Drives the UI kit in a real browser page through clicks and keys, and checks focus, roles and
 * recorded events. All tests share one page that is rendered once, so what a test changes there
 * stays for the next. Only the `seen` log is emptied before each test. A test that opens a menu or
 * alters the layout therefore has to undo that itself.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestPage, type Tested, type TestPage } from '#test/support/pages/page.ts';
import type * as KitPage from '#test/support/pages/ui-kit-page.tsx';

/**
 * Types the page's global for the callbacks given to `evaluate`, which run in the browser and not
 * in the test process.
 */
declare const window: { tested: Tested<typeof KitPage> };

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('ui-kit-page');
  await opened.page.evaluate(() => window.tested.render(window.tested.createElement(window.tested.Kit)));
});
afterAll(() => opened.close());
// `splice` empties the array in place, so code that holds a reference to it goes on writing to the
// same log.
beforeEach(() => opened.page.evaluate(() => void window.tested.seen.splice(0)));

/**
 * Without `exact`, Playwright would also accept names that merely contain the text.
 */
const button = (name: string) => opened.page.getByRole('button', { name, exact: true });
const press = async (...keys: string[]) => {
  for (const key of keys) await opened.page.keyboard.press(key);
};
const seen = () => opened.page.evaluate(() => window.tested.seen);
const focused = () => opened.page.evaluate(() => document.activeElement?.textContent);

test('a menu works by keyboard and returns the focus to its trigger', async () => {
  await button('Menu').focus();
  await press('Enter');
  expect(await focused()).toBe('First');
  await press('ArrowDown');
  expect(await focused()).toBe('Last');
  // The first ArrowUp goes back to the first item, and the second wraps round to the other end.
  await press('ArrowUp', 'ArrowUp');
  expect(await focused()).toContain('Debug mode');
  await press('Escape');
  expect(await focused()).toBe('Menu');
  // One Enter reopens the menu with its first item focused, the next activates that item.
  await press('Enter', 'Enter');
  expect(await seen()).toEqual(['first']);
  expect(await focused()).toBe('Menu');
});

test('a click outside closes a menu; a disabled item does nothing', async () => {
  const menu = opened.page.getByRole('menu');
  await button('Menu').click();
  // `force` skips Playwright's wait for the element to become enabled, which would never end here.
  await opened.page.getByRole('menuitem', { name: 'Blocked' }).click({ force: true });
  await menu.waitFor();
  await opened.page.mouse.click(600, 500);
  await menu.waitFor({ state: 'detached' });
  expect(await seen()).toEqual([]);
});

test('a menu near the window’s lower edge opens above its button, which stays where it is', async () => {
  // The padding is passed as an argument because the callback is serialized and can't reach
  // variables of the test.
  const pad = (padding: string) =>
    opened.page.evaluate(padding => void Object.assign(document.body.style, { padding }), padding);
  await pad('650px 0');
  const before = await button('Menu').boundingBox();
  await button('Menu').click();
  const { y = 0, height = 0 } = (await opened.page.getByRole('menu').boundingBox()) ?? {};
  expect(await button('Menu').boundingBox()).toEqual(before);
  expect(y + height).toBeLessThan(before?.y ?? 0);
  await press('Escape');
  // Removes the inline padding, so that later tests get the normal layout.
  await pad('');
});

test('toggling debug mode updates localStorage and the menu item', async () => {
  await button('Menu').click();
  await opened.page.getByRole('menuitem', { name: 'Debug mode' }).click();
  await button('Menu').click();
  // `textContent` joins the label and the state without a space. The lookup by name still matches,
  // since it is a substring match.
  expect(await opened.page.getByRole('menuitem', { name: 'Debug mode' }).textContent()).toBe('Debug modeOn');
  expect(await opened.page.evaluate(() => localStorage.getItem('kivo.rarezaz.debugMode'))).toBe('1');
  await press('Escape');
});

test('clicking the selected pill calls onChange again', async () => {
  await button('All').click();
  expect(await seen()).toEqual(['a']);
  expect(await button('All').getAttribute('aria-pressed')).toBe('true');
});

test('confirm and askForText resolve with the answer, or with false and null on cancel', async () => {
  await button('Confirm').click();
  await button('OK').click();
  await button('Confirm').click();
  await press('Escape');
  await button('Ask').click();
  // The initial text is selected, so typing replaces it.
  await opened.page.keyboard.type('Bo');
  await press('Enter');
  await button('Ask').click();
  await button('Cancel').click();
  // Polls because the answers arrive through promises, which may settle after the click has
  // returned. The four entries are OK, Escape, typed text and Cancel, in that order.
  await expect.poll(seen).toEqual([true, false, 'Bo', null]);
  expect(await focused()).toBe('Ask');
});

test('Enter does what a dialog asks for, unless it is dangerous', async () => {
  const isFocusVisible = () => opened.page.evaluate(() => document.activeElement?.matches(':focus-visible'));
  // Enter presses whichever button has the initial focus, so Confirm yields true and Delete, which
  // starts on Cancel, yields false.
  for (const [name, initial] of [
    ['Confirm', 'OK'],
    ['Delete', 'Cancel'],
  ] as const) {
    await button(name).click();
    expect([await focused(), await isFocusVisible()]).toEqual([initial, true]);
    await press('Enter');
  }
  await expect.poll(seen).toEqual([true, false]);
});

test('a button that its own click disables keeps the focus until the user moves on', async () => {
  await button('Save').focus();
  // The second Enter must not add another `save`, although the focus is still on the button.
  await press('Enter', 'Enter');
  expect([await seen(), await focused()]).toEqual([['save'], 'Save']);
  // Once the focus has left, Shift+Tab skips the disabled button and lands on the one before it.
  await press('Tab', 'Shift+Tab');
  expect(await focused()).toBe('Ask');
});

test('ErrorBoundary shows its fallback, and the children again after resetError', async () => {
  await button('Break').click();
  // Retry can be clicked only if the fallback is showing. Waiting for Break then proves that the
  // children are back.
  await button('Retry').click();
  await button('Break').waitFor();
  expect(await seen()).toEqual([['broken', true]]);
});

test('AppIcon shows "?" for a blank name', async () => {
  expect(await opened.page.getByText('?', { exact: true }).count()).toBe(1);
});
