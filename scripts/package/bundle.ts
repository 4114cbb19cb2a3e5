import { cpSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';
import type { BuildSettings } from '#base/build-settings.ts';
import { EXTERNAL_PACKAGES, NATIVE_PACKAGES, programBundles } from '../../rolldown.config.ts';
import { root } from '../setup.js';

export const HOST_FILE = 'host.mjs';

/** The PDF reader looks these up at run time. Without them it reads Chinese and Japanese documents as empty. */
const PDF_DATA = ['package.json', 'cmaps', 'standard_fonts'].map(name => `pdfjs-dist/${name}`);

/** Writes the host, its other programs and the packages that they load at run time into `folder`. */
export async function bundleHost(folder: string, settings: BuildSettings): Promise<void> {
  await build({
    cwd: root,
    input: 'scripts/package/host-entry.ts',
    platform: 'node',
    logLevel: 'warn',
    external: EXTERNAL_PACKAGES,
    plugins: [programBundles],
    transform: { define: { KIVO_BUILD: JSON.stringify(settings) } },
    output: { dir: folder, entryFileNames: HOST_FILE, chunkFileNames: '[name]-[hash].mjs', minify: false },
  });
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
