import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isInstalled } from '#test/support/host/is-installed.ts';
import { autostartEntry } from './login-item.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'login-item-'));
  vi.stubEnv('XDG_CONFIG_HOME', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.skipIf(!isInstalled('desktop-file-validate', 'gio'))('the entry starts the host from any path', async () => {
  const execPath = join(folder, 'a "b" $c `d` \\e');
  writeFileSync(execPath, `#!/bin/sh\nprintf '[%s]' "$@" > '${folder}/started'`, { mode: 0o755 });
  const item =
    autostartEntry({ appName: 'Test Host', startCommand: [execPath], icon: '/icon.svg' }) ?? expect.unreachable();
  const entry = join(folder, 'autostart', 'test-host.desktop');
  await item.set({ args: ['--hidden', '100%u'] });
  expect(await item.read()).toMatchObject({ opensAtLogin: true });
  expect(execFileSync('desktop-file-validate', [entry], { encoding: 'utf8' })).toBe('');
  execFileSync('gio', ['launch', entry]);
  await vi.waitFor(() => expect(readFileSync(join(folder, 'started'), 'utf8')).toBe('[--hidden][100%u]'));

  await item.set(undefined);
  expect([existsSync(entry), (await item.read()).opensAtLogin]).toEqual([false, false]);
});

test('a host with its own data folder has no login item', () => {
  vi.stubEnv('KIVO_RAREZAZ_DATA_DIR', folder);
  expect(autostartEntry({ appName: 'Test Host', startCommand: ['/host'], icon: '' })).toBeUndefined();
});
