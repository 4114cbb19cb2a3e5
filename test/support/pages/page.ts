import tailwindcss from '@tailwindcss/vite';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type Rollup } from 'vite';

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
  const [script, browser] = await Promise.all([bundle(module), startBrowser()]);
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

async function bundle(module: string): Promise<string> {
  const entry = 'virtual:tested';
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    // A script in one piece has no address of its own.
    define: { 'process.env.NODE_ENV': '"production"', 'import.meta': '{}' },
    // Under the test runner Vite takes every build for one in development.
    oxc: { jsx: { development: false } },
    build: {
      write: false,
      minify: false,
      rollupOptions: { input: entry, output: { format: 'iife', name: 'tested' }, preserveEntrySignatures: 'strict' },
    },
    plugins: [
      tailwindcss(),
      {
        name: entry,
        resolveId: id => (id === entry ? id : undefined),
        load: id =>
          id === entry
            ? `export * from ${JSON.stringify(module)};
               export { createElement } from 'react';
               import { flushSync } from 'react-dom';
               import { createRoot } from 'react-dom/client';
               const root = createRoot(document.getElementById('root'));
               export const draw = node => flushSync(() => root.render(node));`
            : undefined,
      },
    ],
  });
  return (result as Rollup.RollupOutput).output[0].code;
}
