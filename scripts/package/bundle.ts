import { cpSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';
import type { BuildSettings } from '#base/build-settings.ts';
import { BUNDLED_QUERY_THREAD_FILE } from '#modules/apps/collections/query-thread.ts';
import { BUNDLED_PARSER_FILE } from '#platform/operations/platform/file/parse-in-worker.ts';
import { BUNDLED_RUNNER_FILE } from '#rarezaz/runner/runner-program.ts';
import { EXTERNAL_PACKAGES, NATIVE_PACKAGES } from '../../rolldown.config.ts';
import { root } from '../setup.js';

export const HOST_FILE = 'host.mjs';

/** The PDF reader looks these up at run time. Without them it reads Chinese and Japanese documents as empty. */
const PDF_DATA = ['package.json', 'cmaps', 'standard_fonts'].map(name => `pdfjs-dist/${name}`);

/** Writes the host, the programs of its threads, the runner and the packages that they load at run time into `folder`. */
export async function bundleHost(folder: string, settings: BuildSettings): Promise<void> {
  const common = { cwd: root, platform: 'node', logLevel: 'warn' } as const;
  // One build for each program: a shared chunk could import the host's entry point, and so start it.
  const buildProgram = (input: string, entryFileNames: string) =>
    build({
      ...common,
      input,
      external: EXTERNAL_PACKAGES,
      transform: { define: { KIVO_BUILD: JSON.stringify(settings) } },
      output: { dir: folder, entryFileNames, chunkFileNames: '[name]-[hash].mjs', minify: false },
    });
  await Promise.all([
    buildProgram('scripts/package/host-entry.ts', HOST_FILE),
    buildProgram('src/lib/platform/operations/platform/file/parser-worker.ts', BUNDLED_PARSER_FILE),
    buildProgram('src/lib/modules/apps/collections/query-thread-program.ts', BUNDLED_QUERY_THREAD_FILE),
    build({
      ...common,
      input: 'rarezaz/runner/op-runner.ts',
      // The sandbox's functions are evaluated from their source text, and must reach it exactly as written.
      treeshake: false,
      // A single file, which is all that the runner may read.
      output: { file: join(folder, BUNDLED_RUNNER_FILE), codeSplitting: false, minify: false },
    }),
  ]);
  for (const path of new Set([...NATIVE_PACKAGES.flatMap(withDependencies), ...PDF_DATA])) {
    cpSync(join(root, 'node_modules', path), join(folder, 'node_modules', path), { recursive: true });
  }
}

/** The package and, transitively, its dependencies in the top-level `node_modules`. Nested ones are copied with it. */
function withDependencies(name: string): string[] {
  const manifest = join(root, 'node_modules', name, 'package.json');
  // The binaries for other platforms are optional dependencies, and not installed.
  if (!existsSync(manifest)) return [];
  const { dependencies, optionalDependencies } = JSON.parse(readFileSync(manifest, 'utf8'));
  return [name, ...Object.keys({ ...dependencies, ...optionalDependencies }).flatMap(withDependencies)];
}
