import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { takeSingleInstance } from './single-instance.ts';

test('a corrupt lock file throws instead of counting as another host', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-lock-'));
  writeFileSync(join(folder, 'lock'), 'no database '.repeat(100));
  await expect(takeSingleInstance(folder, [], () => {})).rejects.toThrow('not a database');
  rmSync(folder, { recursive: true });
});
