/*
 * Renders sets of `FontStylesheets` in a browser page and compares the links in its head with the
 * expected ones. Requests to the test font host are intercepted and logged, so no network is
 * involved. The single test goes through its renders in order, each one building on the links left
 * by the last.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestPage, type Tested, type TestPage } from '#test/support/pages/page.ts';
import type * as KitPage from '#test/support/pages/ui-kit-page.tsx';
import type { FontStylesheetsProps } from './font-stylesheets.tsx';

declare const window: { tested: Tested<typeof KitPage> };

let opened: TestPage;
const requested: string[] = [];

beforeAll(async () => {
  opened = await openTestPage('ui-kit-page');
  await opened.page.route('https://fonts.test/**', route => {
    const { pathname } = new URL(route.request().url());
    requested.push(pathname);
    // An empty stylesheet counts as loaded, while the aborted request makes that link fail.
    return pathname === '/missing' ? route.abort() : route.fulfill({ contentType: 'text/css', body: '' });
  });
});
afterAll(() => opened.close());

/** Renders one `FontStylesheets` per entry. */
function show(...fonts: FontStylesheetsProps[]): Promise<void> {
  return opened.page.evaluate(fonts => {
    const { createElement, render, FontStylesheets } = window.tested;
    render(fonts.map((font, key) => createElement(FontStylesheets, { ...font, key })));
  }, fonts);
}

/**
 * A missing attribute becomes an empty string in `join`, hence the trailing space in the expected
 * preconnect entry.
 */
const links = () =>
  opened.page.$$eval('head link[href^="https://fonts.test"]', found =>
    found.map(link => ['rel', 'href', 'media'].map(name => link.getAttribute(name)).join(' ')),
  );

test('stylesheets load without blocking rendering and are removed on unmount', async () => {
  const origin = 'https://fonts.test';
  const lora = { cssUrls: [`${origin}/lora`, `${origin}/missing`], preconnect: [origin] };
  const playfair = { cssUrls: [`${origin}/playfair`], preconnect: [] };
  // The failed stylesheet stays at `print`, the loaded ones are at `all`.
  const loraLinks = [`preconnect ${origin} `, `stylesheet ${origin}/lora all`, `stylesheet ${origin}/missing print`];
  const playfairLink = `stylesheet ${origin}/playfair all`;

  await show(lora, playfair);
  await expect.poll(links).toEqual([...loraLinks, playfairLink]);
  await show(lora, playfair, playfair);
  await expect.poll(links).toEqual([...loraLinks, playfairLink, playfairLink]);
  expect(requested.filter(path => path !== '/playfair')).toEqual(['/lora', '/missing']);
  // The last entry has a preconnect origin but no stylesheets, and is expected to add no link.
  await show(playfair, playfair, { cssUrls: [], preconnect: [origin] });
  await expect.poll(links).toEqual([playfairLink, playfairLink]);
});
