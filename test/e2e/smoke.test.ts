import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '../..');
const program = join(root, 'rarezaz', 'main', 'index.ts');

test('the host passes its own check, in a real browser page', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-smoke-'));
  try {
    const env = { ...process.env, KIVO_RAREZAZ_SMOKE: '1', KIVO_RAREZAZ_DATA_DIR: folder };
    const host = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'inherit'] });
    const [output, [exitCode]] = await Promise.all([text(host.stdout), once(host, 'close')]);
    expect(output.match(/^(PASS|FAIL) .*/gm)).toEqual([
      'PASS host.info',
      'PASS incompatible spec refused',
      'PASS compatible spec installed',
      'PASS listed + compatible',
      'PASS opened with session',
      'PASS custom op ran in child process',
      'PASS state saved',
      'PASS second session',
      'PASS asset url',
      'PASS renderer mounted',
    ]);
    expect(exitCode).toBe(0);
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});
