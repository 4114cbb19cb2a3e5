import { dirname } from 'node:path';
import { defineConfig } from 'rolldown';

/** They load native code, so they can't be bundled. */
export const NATIVE_PACKAGES = ['sharp', '@napi-rs/keyring'];

/** Only rendering PDFs needs the canvas, and the host only extracts their text. */
export const EXTERNAL_PACKAGES = [...NATIVE_PACKAGES, '@napi-rs/canvas'];

/**
 * The host as `npm start` runs it. Loading its hundreds of modules one by one takes a quarter of the start. They become
 * several chunks, of which the first starts the browser before the others load.
 */
export default defineConfig({
  input: 'demo-service/start.ts',
  platform: 'node',
  logLevel: 'warn',
  external: EXTERNAL_PACKAGES,
  plugins: [
    {
      name: 'source-folders',
      // The sources look for files beside themselves.
      transform: {
        filter: { code: 'import.meta.dirname' },
        handler: (code, id) => code.replaceAll('import.meta.dirname', JSON.stringify(dirname(id))),
      },
    },
  ],
});
