import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'rolldown';
import { expect, onTestFinished, test } from 'vitest';
import { programBundles } from './rolldown.config.ts';

test('programs are bundled from any folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bundles-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const paths = ['./beside.ts', './below/program.ts', '../above.ts'];
  for (const name of ['src/below', 'dist']) mkdirSync(join(folder, name), { recursive: true });
  for (const path of paths) writeFileSync(join(folder, 'src', path), `export const path: string = '${path}';`);
  const urls = paths.map(path => `new URL('${path}', import.meta.url).href`);
  writeFileSync(join(folder, 'src/host.ts'), `export const urls: string[] = [${urls}];`);

  const output = { dir: join(folder, 'dist'), entryFileNames: 'host.mjs' };
  await build({ input: join(folder, 'src/host.ts'), platform: 'node', plugins: [programBundles], output });
  rmSync(join(folder, 'src'), { recursive: true });
  const host = await import(join(folder, 'dist/host.mjs'));
  const programs = await Promise.all(host.urls.map((url: string) => import(url)));
  expect(programs.map(({ path }) => path)).toEqual(paths);
});
