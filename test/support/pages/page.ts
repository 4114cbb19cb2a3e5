import { type Browser, chromium, type Page } from 'playwright-core';
import { UNUSED_FEATURES } from '#rarezaz/shell/browser/launch.ts';
import { loadBundle } from './bundle.ts';

/** No server listens there: tests intercept requests with `page.route`. */
const ORIGIN = 'https://app.test/';
const EMPTY_PAGE = '<!doctype html><html lang="en"><title>Test</title><div id="root"></div></html>';

export interface TestPage {
  readonly page: Page;
  close(): Promise<void>;
}

/**
 * Opens an empty page in the real browser. `window.tested` holds the module's exports, React's `createElement`, and
 * `render`, which renders a node synchronously in place of the previous one. Stylesheets that the module imports apply.
 */
export async function openTestPage(module: string): Promise<TestPage> {
  const [script, browser] = await Promise.all([loadBundle(module), startBrowser()]);
  const page = await browser.newPage();
  page.setDefaultTimeout(60_000);
  await page.route(ORIGIN, route => route.fulfill({ contentType: 'text/html', body: EMPTY_PAGE }));
  await page.goto(ORIGIN);
  await page.addScriptTag({ content: script });
  return { page, close: () => browser.close() };
}

/** Pauses the page's fake clock, so that no timer fires on a slow machine until the test advances it. */
export async function stopClock({ clock }: Page, time = Date.now()): Promise<void> {
  await clock.install({ time });
  // The clock runs until paused, and `pauseAt` rejects a time in the past.
  await clock.pauseAt(time + 60_000);
}

function startBrowser(): Promise<Browser> {
  const executablePath = process.env.KIVO_BROWSER ?? '/usr/bin/chromium';
  // This replaces Playwright's own list, which turns paint holding off so that early input isn't dropped.
  const args = [`--disable-features=${[...UNUSED_FEATURES, 'PaintHolding']}`];
  // Chromium can't use its sandbox as root.
  return chromium.launch({ executablePath, args, chromiumSandbox: process.getuid?.() !== 0 });
}
