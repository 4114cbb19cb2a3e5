/*
 * Drives the update window in a browser page with a fake host bridge. States are emitted as host
 * events through show, title waits until the panel has caught up, and press reports which calls a
 * key caused. The tests share one page, so the panel moves from state to state as it would in use,
 * which also exercises how focus passes to each new default button.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';
import { seriousAccessibilityFindings } from '#test/support/pages/accessibility.ts';
import { openTestPage, type Tested, type TestPage } from '#test/support/pages/page.ts';
import type * as WindowPage from '#test/support/pages/window-page.tsx';

declare const window: {
  tested: Tested<typeof WindowPage>;
  close(): void;
};

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('window-page');
  // The panel has to fit this height in every state of the table below, which the scrollHeight
  // check verifies.
  await opened.page.setViewportSize({ width: 460, height: 180 });
  await opened.page.evaluate(() => {
    // The panel ignores the route.
    history.replaceState(null, '', '?panel=update#/build/x');
    // Closing is recorded in the same list as the bridge calls, so press can report it, and the
    // shared page stays open.
    window.close = () => void window.tested.bridge.calls.push(['close']);
    window.tested.render(window.tested.createElement(window.tested.Window));
  });
  // Waits for the initial state to be rendered, so the panel is up before a test emits its first
  // event.
  await title('Automatic updates are off in development builds.');
});
afterAll(() => opened.close());

const title = (name: string) => opened.page.getByRole('heading', { name, exact: true }).waitFor();
const show = (state: UpdateState) =>
  opened.page.evaluate(state => window.tested.bridge.emit('host:update-state', state), state);
/** The calls that a key press causes. */
async function press(key: string): Promise<unknown[]> {
  // Empties the array in place, so the bridge keeps pushing into the same one.
  await opened.page.evaluate(() => window.tested.bridge.calls.splice(0));
  await opened.page.keyboard.press(key);
  // Opening the download page first asks the host for its address. That lookup is dropped so that
  // only the visible effect is compared.
  return opened.page.evaluate(() => window.tested.bridge.calls.filter(([name]) => name !== 'host.info'));
}

const ready = { phase: 'ready', version: '2.0.0' } as const;
const readyTitle = 'Kivo Rarezaz 2.0.0 has been downloaded';

// Enter works through the focus on the default button. While checking, the sole button has no
// variant, so Enter causes nothing.
test.each<[UpdateState, string, string[], unknown[]]>([
  // The state, the title, the buttons, and what Enter does.
  [{ phase: 'idle', checkedAt: null }, 'Kivo Rarezaz 1.0.0', ['Cancel', 'Check for updates'], [['updater.openWindow']]],
  [{ phase: 'checking' }, 'Checking for updates…', ['Cancel'], []],
  [{ phase: 'idle', checkedAt: '2026-01-01T00:00:00Z' }, 'Kivo Rarezaz is up to date', ['OK'], [['close']]],
  [
    { phase: 'unsupported', reason: 'platform' },
    "This install can't update itself. Get new versions from the download page.",
    ['OK', 'Open Download Page'],
    [['shell.openExternal', { url: 'https://kivo.test/download' }]],
  ],
  [
    { phase: 'error', message: 'long/'.repeat(200) },
    'Update failed',
    ['Open Download Page', 'Retry'],
    [['updater.openWindow']],
  ],
  [
    { phase: 'unsupported', reason: 'move-to-applications' },
    'Move Kivo Rarezaz to the Applications folder?',
    ['Later', 'Move and Relaunch'],
    [['updater.moveToApplications', { confirmed: true }]],
  ],
])('the panel in state %#', async (state, heading, buttons, enter) => {
  await show(state);
  // Reading the button labels doesn't wait, so the heading must have changed first.
  await title(heading);
  expect(await opened.page.getByRole('button').allTextContents()).toEqual(buttons);
  expect(await press('Enter')).toEqual(enter);
  expect(await press('Escape')).toEqual([['close']]);
  // The error of 1,000 characters is the hard case: it must be cut off instead of making the page
  // scroll.
  expect(await opened.page.evaluate(() => document.documentElement.scrollHeight)).toBe(180);
});

test('a download is indeterminate until its size is known', async () => {
  const { page } = opened;
  const download = { phase: 'downloading', version: '2.0.0', bytesPerSecond: 1_048_576 } as const;
  // A total of 0 is how an unknown size arrives.
  await show({ ...download, percent: 0, transferred: 0, total: 0 });
  await page.getByText('Preparing download…').waitFor();
  expect(await page.getByRole('progressbar').getAttribute('aria-valuenow')).toBeNull();
  expect(await page.getByText('%').count()).toBe(0);

  // 52,428,800 bytes are 50 times 1,048,576, hence 50.0 MB of 100.0 MB in the text.
  await show({ ...download, percent: 50, transferred: 52_428_800, total: 104_857_600 });
  await page.getByText('50.0 MB of 100.0 MB · 1.0 MB/s50%').waitFor();
  const bar = page.getByRole('progressbar', { name: 'Downloading Kivo Rarezaz 2.0.0' });
  // Compares the fill with its track. The fill is mounted anew at this point, so it starts at half
  // the width without a transition.
  expect(await bar.evaluate(track => (track.children[0]?.clientWidth ?? 0) / track.clientWidth)).toBeCloseTo(0.5);
  expect(await seriousAccessibilityFindings(page)).toEqual([]);
});

test('Escape is blocked while restarting, until the install fails or is refused', async () => {
  await show(ready);
  await title(readyTitle);
  expect(await press('Enter')).toEqual([['updater.install']]);
  await title('Restarting…');
  expect(await press('Escape')).toEqual([]);
  // The first way out of restarting: the install call was accepted, and the failure arrives later
  // as a state.
  await show({ phase: 'error', message: 'read-only' });
  await title('Update failed');
  expect(await press('Escape')).toEqual([['close']]);

  // The second way out: the call itself is refused. No error state follows, so the panel must
  // return to the ready title by itself.
  await opened.page.evaluate(() => window.tested.answer('updater.install', 'no update is ready to install'));
  await show(ready);
  await title(readyTitle);
  expect(await press('Enter')).toEqual([['updater.install']]);
  await title(readyTitle);
  expect(await press('Escape')).toEqual([['close']]);
});
