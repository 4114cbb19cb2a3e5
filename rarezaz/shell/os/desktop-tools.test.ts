import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isInstalled } from '#test/support/host/is-installed.ts';
import { openWithDesktop, registerHandlers } from './desktop-tools.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'desktop-tools-'));
  vi.stubEnv('HOME', home);
  // xdg-open consults scheme handlers only when there is a display.
  vi.stubEnv('DISPLAY', ':0');
  for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'XDG_CURRENT_DESKTOP']) vi.stubEnv(name, undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('links and files open the program that was registered for them', async () => {
  const execPath = join(home, 'host');
  const opened = join(home, 'opened');
  writeFileSync(
    execPath,
    `#!/bin/sh\necho "$UNPACK $# $1 $KIVO_OPENED" > "${opened}.part" && mv "${opened}.part" "${opened}"\n`,
  );
  chmodSync(execPath, 0o755);
  const fileType = { name: 'Test package', extension: 'kivotest', mimeType: 'application/x-kivotest' };
  const program = { appName: 'Test Host', startCommand: ['env', 'UNPACK=1', execPath], icon: '' };
  expect(await registerHandlers('kivotest', fileType, program)).toBe(true);
  await openWithDesktop('kivotest://open/a%20b');
  await vi.waitFor(() => expect(existsSync(opened)).toBe(true));
  expect(readFileSync(opened, 'utf8')).toContain('1 1 kivotest://open/a%20b ');

  // Desktops and file managers use GIO. The content starts like a ZIP archive, but the extension decides.
  if (!isInstalled('gio')) return;
  execFileSync('gio', ['open', 'kivotest://auth/token']);
  await vi.waitFor(() => expect(readFileSync(opened, 'utf8')).toBe('1 0  kivotest://auth/token\n'));
  const spacedPath = join(home, 'my host');
  renameSync(execPath, spacedPath);
  const moved = { ...program, startCommand: ['env', 'UNPACK=1', spacedPath] };
  expect(await registerHandlers('kivotest', fileType, moved)).toBe(true);
  const file = join(home, 'a b.kivotest');
  writeFileSync(file, 'PK\x03\x04');
  execFileSync('gio', ['open', file]);
  await vi.waitFor(() => expect(readFileSync(opened, 'utf8')).toMatch(/^1 0 .*a( |%20)b\.kivotest\n$/));
});

test.runIf(process.platform === 'linux')('links are taken out of the command line, and out of the environment', () => {
  const program = join(home, 'program.mjs');
  const tools = JSON.stringify(join(import.meta.dirname, 'desktop-tools.ts'));
  writeFileSync(
    program,
    `import { readFileSync } from 'node:fs';
    const { startArguments } = await import(${tools});
    const commandLine = () => readFileSync('/proc/self/cmdline', 'utf8');
    console.log(JSON.stringify([startArguments(), commandLine().includes('token'), process.env.KIVO_OPENED]));`,
  );
  const env = { ...process.env, KIVO_OPENED: 'kivotest://open/a' };
  const output = execFileSync(process.execPath, [program, 'kivotest://auth/token', 'a.kivotest'], { env });
  expect(JSON.parse(`${output}`)).toEqual([['kivotest://auth/token', 'a.kivotest', 'kivotest://open/a'], false, null]);
});

test('a failed open rejects with the reason', async () => {
  // Disable the timeout, after which a slow opener would count as successful.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await expect(openWithDesktop(join(home, 'nowhere'))).rejects.toThrow('nowhere');
});

test('an opened program outlives the host, even when it writes to stderr', async () => {
  const survived = join(home, 'survived');
  const program = `while kill -0 "$1" 2>&-; do sleep 0.02; done; echo "a warning" >&2; echo > '${survived}'`;
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\n(${program}) &\n`, { mode: 0o755 });
  const tools = JSON.stringify(join(import.meta.dirname, 'desktop-tools.ts'));
  const host = `const { openWithDesktop } = await import(${tools}); await openWithDesktop(String(process.pid)); process.exit()`;
  const env = { ...process.env, PATH: `${home}:${process.env.PATH}` };
  await once(spawn(process.execPath, ['--input-type=module', '-e', host], { env, stdio: 'inherit' }), 'exit');
  await vi.waitFor(() => expect(existsSync(survived)).toBe(true));
});
