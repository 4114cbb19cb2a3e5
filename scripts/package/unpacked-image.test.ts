import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { removeUnpackedImage } from './unpacked-image.ts';

test('only an unpacked image is removed, once no other process runs from it', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'kivo-image-'));
  const [mounted, unpacked] = ['mounted', 'appimage_extracted_1'].map(name => join(parent, name)) as [string, string];
  for (const folder of [mounted, unpacked]) mkdirSync(folder);
  const program = join(unpacked, 'host.mjs');
  writeFileSync(program, 'process.stdin.resume(); console.log("running")');
  const other = spawn(process.execPath, [program]);
  await once(other.stdout, 'data');

  removeUnpackedImage(mounted);
  removeUnpackedImage(unpacked);
  expect([existsSync(mounted), existsSync(program)]).toEqual([true, true]);
  other.kill();
  await once(other, 'exit');
  removeUnpackedImage(unpacked);
  expect(existsSync(unpacked)).toBe(false);
  rmSync(parent, { recursive: true });
});
