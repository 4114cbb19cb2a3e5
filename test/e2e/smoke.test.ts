/*
 * Starts the host as a real process in its self-check mode and reads the results from its output.
 * One test expects the full list of checks in order, and the other that the launcher script's host
 * survives the shell that started it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';

const root = join(import.meta.dirname, '../..');
const program = join(root, 'rarezaz', 'main', 'index.ts');
const env = { ...process.env, KIVO_RAREZAZ_SMOKE: '1' };

test('the host passes its own check, in a real browser page', async () => {
  const host = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  // Both waits begin together: the output has to be drained while the host runs, and the close
  // event could be missed if it were listened for later.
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
});

test('a host that was started from a menu outlives the menu', async () => {
  // `$0` is the script's path, passed after the command. The shell ends after about a second, but
  // the host inherits its output pipe, so reading goes on until the host has closed it too.
  const menu = spawn('sh', ['-c', '"$0" & sleep 1', join(root, 'scripts', 'kivo-rarezaz')], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  expect(await text(menu.stdout)).toContain('PASS renderer mounted');
});
