import { type Browser, chromium, type Page } from 'playwright-core';
import { loadBundle } from './bundle.ts';

/** Nothing listens there: a test answers the requests that it expects. */
const ORIGIN = 'https://app.test/';
const EMPTY_PAGE = '<!doctype html><html lang="en"><div id="root"></div></html>';

export interface TestPage {
  readonly page: Page;
  close(): Promise<void>;
}

/**
 * Opens an empty page of the real browser in which `window.tested` holds the exports of a module, and beside them
 * React's `createElement` and `draw`, which draws a node in place of the one before and is done when it returns.
 * Stylesheets that the module imports are in force.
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

/** Stops the page's clock until the test runs or resumes it, so that nothing happens there while the machine is slow. */
export async function stopClock({ clock }: Page, time = Date.now()): Promise<void> {
  await clock.install({ time });
  // It runs until then, and can't be stopped at a time that has passed.
  await clock.pauseAt(time + 60_000);
}

function startBrowser(): Promise<Browser> {
  const executablePath = process.env.KIVO_BROWSER ?? '/usr/bin/chromium';
  // The browser refuses to run its sandbox as root.
  return chromium.launch({ executablePath, chromiumSandbox: process.getuid?.() !== 0 });
}
