/*
 * Drives the design board in a browser page that is opened once before the tests and closed after
 * them. `renderBoard` mounts a board inside that page and returns a handle to the array of
 * messages it sends; the test then clicks or waits through locators and compares the messages and
 * the number of pick buttons left.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BuilderWindow, designProposals } from '#test/support/pages/builder-stage.ts';
import { openTestPage, type TestPage } from '#test/support/pages/page.ts';

declare const window: BuilderWindow;

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('builder-page');
});
afterAll(() => opened.close());

/** Returns a handle to the messages that the board sends. */
const renderBoard = (chosenId?: string) =>
  opened.page.evaluateHandle(
    props => {
      const sent: string[] = [];
      // Rendering null first unmounts the previous board, so a choice made in it doesn't carry
      // over into the next one.
      window.tested.render(null);
      window.tested.render(
        window.tested.designBoard({ ...props, onPickDesign: (text: string) => sent.push(text) } as never),
      );
      return sent;
    },
    { proposals: designProposals('Plan'), chosenId },
  );

const pickButtons = () => opened.page.getByRole('button', { name: 'Use this' });
const chosenOption = () => opened.page.getByRole('listitem').filter({ hasText: 'Chosen' });

test('a board on its own offers one pick, unless an option was chosen before', async () => {
  // The array stays in the page, so reading the handle after the click includes the message sent
  // by it.
  const sent = await renderBoard();
  await pickButtons().last().click();
  await chosenOption().getByText('Plan C').waitFor();
  expect([await sent.jsonValue(), await pickButtons().count()]).toEqual([
    ["Let's go with option C (“Plan C”) — start building."],
    0,
  ]);

  await renderBoard('A');
  await chosenOption().getByText('Plan A').waitFor();
  expect(await pickButtons().count()).toBe(0);
});
