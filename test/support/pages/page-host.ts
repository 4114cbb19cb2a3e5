import { once } from 'node:events';
import { globSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, extname, join } from 'node:path';
import { type BrowserServer, chromium } from 'playwright-core';
import type { Rollup } from 'vite';
import { UNUSED_FEATURES } from '#rarezaz/shell/browser/launch.ts';

/** What test pages need, shared by all test files: starting a browser costs more CPU time than most files' tests. */
export interface PageHost {
  /** Where clients connect to the browser. */
  readonly browser: string;
  /** Serves the scripts, each named after its module, and their stylesheet as "style.css". */
  readonly files: string;
}

/** A Vitest `globalSetup`. */
export default async function shareHost(): Promise<() => Promise<void>> {
  const { host, stop } = await startPageHost();
  process.env.TEST_PAGE_HOST = JSON.stringify(host);
  return stop;
}

export async function startPageHost(): Promise<{ host: PageHost; stop(): Promise<void> }> {
  const [files, browser] = await Promise.all([buildPages(), startBrowser()]);
  const server = createServer(({ url = '' }, response) => {
    const content = files.get(url.slice(1));
    const contentType = extname(url) === '.css' ? 'text/css' : 'text/javascript';
    response
      .writeHead(content === undefined ? 404 : 200, {
        'access-control-allow-origin': '*',
        'content-type': `${contentType}; charset=utf-8`,
      })
      .end(content);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    host: {
      browser: browser.wsEndpoint(),
      files: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    },
    async stop() {
      await browser.close();
      server.close();
    },
  };
}

function startBrowser(): Promise<BrowserServer> {
  const executablePath = process.env.KIVO_BROWSER ?? '/usr/bin/chromium';
  // This replaces Playwright's own list, which turns paint holding off so that early input isn't dropped. The test
  // pages' origin isn't local, but their files are.
  const disabled = [...UNUSED_FEATURES, 'PaintHolding', 'LocalNetworkAccessChecks'];
  const args = [`--disable-features=${disabled}`];
  // Chromium can't use its sandbox as root.
  return chromium.launchServer({ executablePath, args, chromiumSandbox: process.getuid?.() !== 0 });
}

/** Builds all pages at once, as the host's own pages are: they share chunks, and load large libraries on first use. */
async function buildPages(): Promise<Map<string, string | Uint8Array>> {
  const [{ build }, { default: tailwindcss }] = await Promise.all([import('vite'), import('@tailwindcss/vite')]);
  const modules = globSync(['mount.ts', '*-page.tsx'], { cwd: import.meta.dirname });
  const { output } = (await build({
    configFile: false,
    logLevel: 'warn',
    define: { 'process.env.NODE_ENV': '"production"' },
    // Under Vitest, Vite defaults to the development JSX transform.
    oxc: { jsx: { development: false } },
    build: {
      write: false,
      minify: false,
      target: 'chrome140',
      cssCodeSplit: false,
      rollupOptions: {
        // The "use client" directives in packages mean nothing here, nor do timings taken while other tests run.
        checks: { moduleLevelDirective: false, bundlerTimings: false },
        input: Object.fromEntries(
          modules.map(file => [basename(file, extname(file)), join(import.meta.dirname, file)]),
        ),
        output: { entryFileNames: '[name].js', assetFileNames: '[name][extname]' },
        preserveEntrySignatures: 'strict',
      },
    },
    plugins: [tailwindcss()],
  })) as Rollup.RollupOutput;
  return new Map(output.map(file => [file.fileName, file.type === 'chunk' ? file.code : file.source]));
}
