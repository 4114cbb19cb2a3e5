import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Rollup } from 'vite';

/**
 * The module as one script for a test page. Under Vitest it comes from the bundle server, so it is built once per run.
 */
export async function loadBundle(module: string): Promise<string> {
  const server = process.env.TEST_BUNDLE_SERVER;
  if (!server) return bundle(module);
  const response = await fetch(`${server}/${encodeURIComponent(module)}`);
  const text = await response.text();
  if (!response.ok) throw new Error(text);
  return text;
}

/** A Vitest `globalSetup`: builds each bundle on first request and shares it among the worker processes. */
export default async function startBundleServer(): Promise<() => void> {
  const bundles = new Map<string, Promise<string>>();
  const server = createServer((request, response) => {
    bundles.getOrInsertComputed(decodeURIComponent(request.url?.slice(1) ?? ''), bundle).then(
      script => response.end(script),
      error => response.writeHead(500).end(String(error)),
    );
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  process.env.TEST_BUNDLE_SERVER = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return () => void server.close();
}

async function bundle(module: string): Promise<string> {
  const [{ build }, { default: tailwindcss }] = await Promise.all([import('vite'), import('@tailwindcss/vite')]);
  const entry = 'virtual:tested';
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    // An IIFE has no `import.meta`.
    define: { 'process.env.NODE_ENV': '"production"', 'import.meta': '{}' },
    // Under Vitest, Vite defaults to the development JSX transform.
    oxc: { jsx: { development: false } },
    build: {
      write: false,
      minify: false,
      rollupOptions: {
        // The "use client" directives in packages mean nothing here, nor do timings taken while other tests run.
        checks: { moduleLevelDirective: false, bundlerTimings: false },
        input: entry,
        output: { format: 'iife', name: 'tested' },
        preserveEntrySignatures: 'strict',
      },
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
               export const render = node => flushSync(() => root.render(node));`
            : undefined,
      },
    ],
  });
  return (result as Rollup.RollupOutput).output[0].code;
}
