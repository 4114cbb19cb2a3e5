import { basename, dirname, join, relative } from 'node:path';
import { build, defineConfig, type Plugin } from 'rolldown';

/** They load native code, so they can't be bundled. */
export const NATIVE_PACKAGES = ['sharp', '@napi-rs/keyring'];

/** Only rendering PDFs needs the canvas, and the host only extracts their text. */
export const EXTERNAL_PACKAGES = [...NATIVE_PACKAGES, '@napi-rs/canvas'];

const PROGRAM_URL = /new URL\('([\w./-]+)\.ts', import\.meta\.url\)/g;

/** Bundles a program on its own: a chunk shared with the host could import the host's entry point, and so start it. */
export async function bundleProgram(input: string, { hasSandbox }: { hasSandbox: boolean }) {
  const { output } = await build({
    input,
    platform: 'node',
    logLevel: 'warn',
    external: EXTERNAL_PACKAGES,
    // The sandbox's functions are evaluated from their source text, and must reach it exactly as written.
    treeshake: !hasSandbox,
    output: {
      // A running host must find its own programs after the next build.
      entryFileNames: '[name]-[hash].mjs',
      chunkFileNames: '[name]-[hash].mjs',
      // A single file, which is all that the runner may read.
      codeSplitting: !hasSandbox,
      minify: false,
    },
    write: false,
  });
  for (const chunk of output)
    if (chunk.type === 'chunk' && chunk.code.search(PROGRAM_URL) >= 0)
      throw new Error(`${input} starts a program, which only the host's own modules may`);
  return output;
}

/** Puts the programs that the host runs in other processes and threads beside it. Its sources name them by URL. */
export const programBundles: Plugin = {
  name: 'program-bundles',
  transform: {
    filter: { code: PROGRAM_URL },
    async handler(code, id) {
      let bundled = code;
      for (const [url, name = ''] of code.matchAll(PROGRAM_URL)) {
        const hasSandbox = basename(name) === 'op-runner';
        const output = await bundleProgram(join(dirname(id), `${name}.ts`), { hasSandbox });
        for (const chunk of output)
          if (chunk.type === 'chunk') this.emitFile({ type: 'asset', fileName: chunk.fileName, source: chunk.code });
        bundled = bundled.replace(url, `new URL('./${output[0].fileName}', import.meta.url)`);
      }
      return bundled;
    },
  },
};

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
    programBundles,
    {
      name: 'source-folders',
      // The sources look for files beside themselves. Their folder is resolved when the host runs, since people move it.
      transform: {
        filter: { code: 'import.meta.dirname' },
        handler(code, id) {
          const folder = JSON.stringify(relative(join(import.meta.dirname, 'dist', 'host'), dirname(id)));
          const path = `process.getBuiltinModule('node:path').join(import.meta.dirname, ${folder})`;
          return code.replaceAll('import.meta.dirname', path);
        },
      },
    },
  ],
});
