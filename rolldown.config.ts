import { dirname } from 'node:path';
import { defineConfig } from 'rolldown';

/** The host as `npm start` runs it. Loading its hundreds of modules one by one takes a quarter of the start. */
export default defineConfig({
  input: 'demo-service/start.ts',
  platform: 'node',
  logLevel: 'warn',
  // They load native code.
  external: ['sharp', '@napi-rs/keyring', '@napi-rs/canvas'],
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
  // A single file, so that a later build can't take away what a running host has yet to load.
  output: { codeSplitting: false },
});
