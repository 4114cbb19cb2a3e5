import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The one bundle of all host pages. The host serves it at an origin of its own. */
export default defineConfig({
  root: fileURLToPath(new URL('rarezaz/renderer', import.meta.url)),
  plugins: [react(), tailwindcss()],
  build: { outDir: fileURLToPath(new URL('dist/pages', import.meta.url)), emptyOutDir: true, target: 'chrome140' },
  server: { host: '127.0.0.1', port: 5183, strictPort: false },
});
