import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { isInstalled } from '#test/support/host/is-installed.ts';

const hasKeyring = isInstalled('dbus-run-session', 'gnome-keyring-daemon');

// Runs in its own process and D-Bus session, to keep the user's keyring out of it.
const program = `
  const { openCredentialStore } = await import(${JSON.stringify(join(import.meta.dirname, 'credential-store.ts'))});
  const store = openCredentialStore();
  const seen = [await store.get('token')];
  await store.set('token', 'first');
  await store.set('token', 'geheim ✓');
  seen.push(await store.get('token'), await store.get('another'));
  await store.delete('token');
  await store.delete('token');
  seen.push(await store.get('token'));
  process.stdout.write(JSON.stringify(seen.map(text => text ?? null)));
`;

test.skipIf(!hasKeyring)('stores, replaces and deletes secrets in the session keyring', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kivo-keyring-'));
  try {
    const unlock = 'printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1; "$@"';
    const script = [process.execPath, '--input-type=module', '-e', program];
    const { stdout } = await promisify(execFile)('dbus-run-session', ['--', 'sh', '-c', unlock, 'sh', ...script], {
      env: { PATH: process.env.PATH, HOME: home },
    });
    expect(JSON.parse(stdout)).toEqual([null, 'geheim ✓', null, null]);
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
});
