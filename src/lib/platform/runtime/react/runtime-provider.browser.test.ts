/*
 * Mounts the provider in a browser page whose clock stands still, and reads back what the
 * components saw. `show` is the usual step: it renders, switches or unmounts the app, then lets
 * seconds pass. The page collects fetches, key presses, signals and endings in `tested.seen`,
 * which lives on between renders, so several expectations count on what earlier steps left there.
 * The last table leaves the page aside and renders the hooks on the server without a provider.
 */
import { createElement } from 'react';
import { renderToString } from 'react-dom/server';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openTestPage, stopClock, type Tested, type TestPage } from '#test/support/pages/page.ts';
import type * as Fixture from '#test/support/pages/runtime-page.tsx';
import {
  useCanViewPage,
  useEvalContext,
  useQueryManager,
  useRuntimeStore,
  useRuntimeStoreApi,
  useScheduler,
  useViewer,
} from './runtime-hooks.ts';

declare const tested: Tested<typeof Fixture>;

let opened: TestPage;
beforeEach(async () => {
  opened = await openTestPage('runtime-page');
  // The clock starts at 1,000,000 ms, so a time read within the next 99 seconds matches `10\d{5}`
  // below.
  await stopClock(opened.page, 1_000_000);
});
afterEach(() => opened.close());

/** Renders or unmounts the app, then advances the clock. */
async function show(props: Parameters<typeof Fixture.App>[0] | null, seconds = 1): Promise<void> {
  // The callback runs inside the page, so from here it gets only `props`, passed as an argument.
  // Null stays null, and rendering that unmounts the app.
  await opened.page.evaluate(given => tested.render(given && tested.createElement(tested.App, given)), props);
  for (let n = 0; n < seconds; n++) await opened.page.clock.runFor(1000);
}

const fetches = () => opened.page.evaluate(() => tested.seen.fetches.splice(0));

test('all components read the same now, and a query that uses it is fetched once for each heartbeat', async () => {
  await show({}, 10);
  const [first, second] = await opened.page.$$eval('p', found => found.map(p => p.textContent));
  expect(first).toMatch(/^10\d{5} 10\d{5}$/);
  expect(second).toBe(first);
  const times = await fetches();
  // Distinct values mean that the components share one fetch. The provider ticks on mount and then
  // each second, so ten seconds give about 11 heartbeats, within the limit of 12.
  expect(new Set(times).size).toBe(times.length);
  expect(times.length).toBeLessThanOrEqual(12);
  await show(null);
  await fetches();
  await show({ session: 1, usesNow: false }, 10);
  expect(await fetches()).toEqual([0]);
});

test('key bindings fire, except while typing and in previews', async () => {
  const { keyboard } = opened.page;
  const pressed = async () => {
    await keyboard.press('Control+s');
    return opened.page.evaluate(() => tested.seen.keys);
  };
  await show({});
  expect(await pressed()).toBe(1);
  await opened.page.focus('input');
  expect(await pressed()).toBe(1);
  // Without the blur, the preview check would pass because of the field, whatever the mode.
  await opened.page.$eval('input', input => input.blur());
  await show({ mode: 'builder-preview' });
  expect(await pressed()).toBe(1);
  await show({ mode: 'app' });
  expect(await pressed()).toBe(2);
});

test('the page signal aborts on unmount and on a session switch', async () => {
  const signals = () => opened.page.evaluate(() => Array.from(tested.seen.signals, signal => signal.aborted));
  await opened.page.evaluate(() => tested.seen.signals.clear());
  await show({ session: 0 });
  // A changed prop with the same store keeps the signal, and a signal already recorded is not
  // listed twice.
  await show({ session: 0, usesNow: false });
  expect(await signals()).toEqual([false]);
  await show({ session: 1 });
  expect(await signals()).toEqual([true, false]);
  await show(null);
  expect(await signals()).toEqual([true, true]);
  // Synchronously: the final save happens on unmount, and anything a chain writes later is lost.
  expect(await opened.page.evaluate(() => tested.seen.endings.slice(-2))).toEqual([true, true]);
});

test('a page resumes pending chains, but a preview does not', async () => {
  const text = () => opened.page.evaluate(() => tested.sessions[2].store.getState().state.text);
  // Both mounts use the same session store, so the preview must leave the chain pending for the
  // later mount to resume.
  await show({ session: 2, mode: 'static-preview' });
  expect(await text()).toBeUndefined();
  await show(null);
  await show({ session: 2 });
  expect(await text()).toBe('Hi');
});

test.each([
  ['the store', useRuntimeStoreApi, 'RuntimeStoreContext missing'],
  ['a slice', () => useRuntimeStore(({ state }) => state), 'RuntimeStoreContext missing'],
  ['the queries', useQueryManager, 'QueryManagerContext missing'],
  ['the context', useEvalContext, 'RuntimeProvider missing'],
  ['the scheduler', useScheduler, 'useScheduler called outside RuntimeProvider'],
  ['the viewer', () => `${useViewer()} ${useCanViewPage()('admin')}`, 'null true'],
])('%s outside a runtime', (_, useHook, expected) => {
  let answer: unknown;
  try {
    answer = renderToString(createElement(() => String(useHook())));
  } catch (error) {
    answer = (error as Error).message;
  }
  expect(answer).toBe(expected);
});
