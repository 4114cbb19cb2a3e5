import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { isInstalled } from '#test/support/host/is-installed.ts';

const hasKeyring = isInstalled('dbus-run-session', 'gnome-keyring-daemon');

/** Runs the script in its own process and D-Bus session, to keep the user's keyring out of it. Returns its output. */
async function runWithKeyring(script: string): Promise<string> {
  const home = mkdtempSync(join(tmpdir(), 'kivo-keyring-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const program = `
    const { openCredentialStore } = await import(${JSON.stringify(join(import.meta.dirname, 'credential-store.ts'))});
    const store = openCredentialStore();
    ${script}`;
  const unlock = 'printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1; "$@"';
  const node = [process.execPath, '--input-type=module', '-e', program];
  const { stdout } = await promisify(execFile)('dbus-run-session', ['--', 'sh', '-c', unlock, 'sh', ...node], {
    env: { PATH: process.env.PATH, HOME: home },
  });
  return stdout;
}

test.skipIf(!hasKeyring)('stores, replaces and deletes secrets in the session keyring', async () => {
  const output = await runWithKeyring(`
    const seen = [await store.get('token')];
    await store.set('token', 'first');
    await store.set('token', 'geheim ✓');
    seen.push(await store.get('token'), await store.get('another'));
    await store.delete('token');
    await store.delete('token');
    seen.push(await store.get('token'));
    console.log(JSON.stringify(seen));`);
  expect(JSON.parse(output)).toEqual([null, 'geheim ✓', null, null]);
});

test.skipIf(!hasKeyring)('a hung keyring does not block the event loop', async () => {
  // Only a timer resumes the keyring, so a blocking call would time out.
  const output = await runWithKeyring(`
    await store.set('token', 'secret');
    const pid = Number(child_process.execSync(\`dbus-send --print-reply=literal --dest=org.freedesktop.DBus / \\
      org.freedesktop.DBus.GetConnectionUnixProcessID string:org.freedesktop.secrets\`).toString().split(' ').at(-1));
    process.kill(pid, 'SIGSTOP');
    setTimeout(() => process.kill(pid, 'SIGCONT'), 100);
    console.log(await store.get('token').catch(error => error.message));`);
  expect(output).toBe('secret\n');
});
