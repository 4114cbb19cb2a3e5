import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { compilePageTexts } from './src/i18n/page-texts.ts';

/** Vite's dev server serves JSON as JavaScript, which an import with `type: 'json'` rejects. */
const plainJsonImports: Plugin = {
  name: 'plain-json-imports',
  apply: 'serve',
  transform: code => code.replace(/(\bimport\([^()]+), \{ with: \{ type: ['"]json['"] \} \}/g, '$1'),
};

const compiledTexts: Plugin = {
  name: 'compiled-texts',
  enforce: 'pre',
  config: () => ({
    resolve: { alias: [{ find: /^use-intl\/format-message$/, replacement: 'use-intl/format-message/format-only' }] },
  }),
  transform: {
    filter: { id: /\/messages\/[\w-]+\.json$/ },
    handler: json => {
      // The browser reads JSON faster than an object literal.
      const texts = JSON.stringify(compilePageTexts(JSON.parse(json)));
      return { code: `export default JSON.parse(${JSON.stringify(texts)})`, moduleType: 'js' };
    },
  },
};

/** Every page needs the screens and their stylesheet, but Vite preloads only what the entry point imports statically. */
const preloadScreens: Plugin = {
  name: 'preload-screens',
  transformIndexHtml: (_html, { bundle = {} }) =>
    Object.keys(bundle)
      .filter(file => file.startsWith('assets/render-root-'))
      .map(file => {
        const kind = file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
        return { tag: 'link', attrs: { ...kind, crossorigin: true, href: `/${file}` }, injectTo: 'head' };
      }),
};

/** The single bundle of all host pages. */
export default defineConfig({
  root: fileURLToPath(new URL('rarezaz/renderer', import.meta.url)),
  plugins: [react(), tailwindcss(), plainJsonImports, compiledTexts, preloadScreens],
  build: {
    outDir: fileURLToPath(new URL('dist/pages', import.meta.url)),
    emptyOutDir: true,
    target: 'chrome140',
    // Inserting a stylesheet that has been preloaded parses it, which would hold up the requests for the scripts.
    modulePreload: {
      resolveDependencies: (_file, files) =>
        files.toSorted((a, b) => Number(a.endsWith('.css')) - Number(b.endsWith('.css'))),
    },
    // The default, 500 kB, is meant for downloads. These chunks are read from the disk.
    chunkSizeWarningLimit: 1000,
  },
  server: {
    host: '127.0.0.1',
    port: 5183,
    strictPort: false,
    // Other local users can reach the server, and the data of `npm run dev` lies in .cache. This replaces Vite's defaults.
    fs: { deny: ['**/.cache/**', '**/.git/**', '.git', '.env*'] },
  },
});
