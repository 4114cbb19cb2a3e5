/*
 * Runs a small host program as a real process, with a real browser, and checks how starts,
 * shutdowns and crashes end. Each test gets a fresh folder, which holds the pages and the user
 * data and also identifies the browser processes that belong to it. `start` spawns a host and
 * collects the JSON lines it prints; tests wait for `['open']` before they send signals, then
 * compare reports, exit codes and leftover processes. Cleanup kills whatever was put in `hosts`.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { browserProcesses } from '#test/support/host/browser-processes.ts';
import { launchBrowser } from './launch.ts';

const program = join(import.meta.dirname, '../../../test/support/host/small-host.ts');

let folder: string;
let hosts: ChildProcess[];
beforeEach(() => {
  // Longer than a Unix socket path may be.
  folder = join(mkdtempSync(join(tmpdir(), 'host-process-')), 'long'.repeat(25));
  // `recursive` also creates `folder` itself, since `mkdtempSync` made only its parent.
  mkdirSync(join(folder, 'pages'), { recursive: true });
  writeFileSync(join(folder, 'pages', 'index.html'), '<script src="/page.js"></script>');
  writeFileSync(
    join(folder, 'pages', 'page.js'),
    `localStorage.x = 1; addEventListener('pagehide', () => kivoRarezaz.invoke('last', 'goodbye'))`,
  );
  hosts = [];
});
afterEach(async () => {
  // Hosts that have already exited are in the list too; signalling them again does nothing.
  for (const host of hosts) host.kill('SIGKILL');
  // The browser must exit however the host did.
  await vi.waitFor(() => expect(browserProcesses(folder)).toEqual([]));
  // The parent is the temporary directory made for this test, so nothing of it stays behind.
  rmSync(join(folder, '..'), { recursive: true, force: true, maxRetries: 5 });
});

function start(...args: readonly string[]) {
  const host = spawn(process.execPath, [program, folder, ...args], { stdio: ['ignore', 'pipe', 'pipe'] });
  hosts.push(host);
  const reports: unknown[] = [];
  createInterface(host.stdout).on('line', line => reports.push(JSON.parse(line)));
  // Reading starts at once, so a full stderr pipe can't block the host. The promise settles when
  // the stream ends.
  const errors = text(host.stderr);
  // Unlike `exit`, `close` waits for the output streams to end as well. The result is the exit
  // code, or the signal's name if a signal ended the host.
  const exit = new Promise(done => host.once('close', (code, signal) => done(code ?? signal)));
  return { host, reports, errors, exit, isOpen: () => vi.waitFor(() => expect(reports).toContainEqual(['open'])) };
}

// The socket is reached through `/proc/self/fd`, because the folder's own path is too long to
// connect to.
test('a second start forwards its command line, with absolute paths', async () => {
  const first = start();
  await first.isOpen();
  // A start that is killed mid-write.
  const cutOff = connect(`/proc/self/fd/${openSync(join(folder, 'user-data'), 'r')}/socket`).end('["kivo://op');
  await once(cutOff, 'close');
  const second = start('kivo://open/x', 'package.json', '--hidden');
  expect(await second.exit).toBe(0);
  expect(second.reports).toEqual([['not alone']]);
  // Only the relative path changes: the second host inherits this process's working directory, so
  // `package.json` is resolved against it. The URL and the flag arrive as typed.
  await vi.waitFor(() =>
    expect(first.reports).toContainEqual([
      'second start',
      'kivo://open/x',
      join(process.cwd(), 'package.json'),
      '--hidden',
    ]),
  );
});

test('a start during shutdown becomes the new host', async () => {
  // A call that is never answered prolongs the shutdown.
  appendFileSync(join(folder, 'pages', 'page.js'), `; kivoRarezaz.invoke('wait')`);
  const first = start();
  await first.isOpen();
  first.host.kill('SIGTERM');
  // The goodbye proves that the shutdown has begun, and the unanswered call keeps it going while
  // the second host starts.
  await vi.waitFor(() => expect(first.reports).toContainEqual(['received', 'goodbye']));
  const second = start();
  await second.isOpen();
  expect(await first.exit).toBe(0);
  // There is no `second start` entry, so the first host was not handed the new command line.
  expect(first.reports).toEqual([['open'], ['received', 'goodbye'], ['quitting'], ['quitting still']]);
});

test('SIGTERM closes the pages first, then runs the quit handlers in order', async () => {
  const { host, reports, exit, isOpen } = start();
  await isOpen();
  host.kill('SIGTERM');
  expect(await exit).toBe(0);
  // `toEqual` on the whole list checks the order and that nothing else was reported.
  expect(reports).toEqual([['open'], ['received', 'goodbye'], ['quitting'], ['quitting still']]);
});

test('no browser outlives a killed host, and the next host starts normally', async () => {
  const { host, isOpen } = start();
  await isOpen();
  // Without this check, the empty list expected below could also mean that no browser had ever
  // run.
  expect(browserProcesses(folder).length).toBeGreaterThan(0);
  host.kill('SIGKILL');
  await vi.waitFor(() => expect(browserProcesses(folder)).toEqual([]));
  await start().isOpen();
});

test('a host starts while the browser of a killed one has yet to exit', async () => {
  const profile = join(folder, 'user-data', 'browser');
  const path = process.env.KIVO_BROWSER ?? 'chromium';
  const leftover = launchBrowser({ path, profile, isHeadless: true, language: 'en' });
  // Not a host, but listed so that cleanup kills it if the test fails early.
  hosts.push(leftover);
  // `statSync` throws until the file exists, so this waits until the browser has taken hold of the
  // profile.
  await vi.waitFor(() => statSync(join(profile, 'SingletonSocket')));
  await start().isOpen();
  expect(browserProcesses(folder)).not.toContain(leftover.pid);
});

test("the browser keeps no history, and forgets an earlier host's", async () => {
  const profile = join(folder, 'user-data', 'browser', 'Default');
  mkdirSync(profile, { recursive: true });
  const history = new DatabaseSync(join(profile, 'History'));
  history.exec("CREATE TABLE visited AS SELECT 'Secret title' AS title");
  history.close();
  // An unrelated setting, to show that the host adds its own to the file instead of replacing it.
  writeFileSync(join(profile, 'Preferences'), '{"translate":{"enabled":true}}');
  const { host, exit, isOpen } = start();
  await isOpen();
  host.kill('SIGTERM');
  // The browser may write its files until the end, so they are read only after the exit.
  await exit;
  const read = (name: string) => readFileSync(join(profile, name), 'utf8');
  // SQLite stores text unencoded, so the title would show up in the raw file.
  expect(read('History')).not.toContain('Secret title');
  const settings = { history: { saving_disabled: true }, translate: { enabled: true } };
  expect(JSON.parse(read('Preferences'))).toMatchObject(settings);
});

test('a stale browser lock from another hostname does not block startup', async () => {
  mkdirSync(join(folder, 'user-data', 'browser'), { recursive: true });
  // Chromium's lock is a symbolic link whose target names the hostname and process ID of its
  // holder; the target need not exist.
  symlinkSync('earlier-name-1234', join(folder, 'user-data', 'browser', 'SingletonLock'));
  await start().isOpen();
});

test('the last calls of pages may wait for work that ends first', async () => {
  appendFileSync(
    join(folder, 'pages', 'page.js'),
    `; addEventListener('pagehide', () => kivoRarezaz.invoke('last after earlier work'))`,
  );
  const { host, reports, exit, isOpen } = start('busy');
  await isOpen();
  host.kill('SIGTERM');
  expect(await exit).toBe(0);
  // The late call is still answered before the first quit handler runs.
  expect(reports).toEqual([['open'], ['received', 'goodbye'], ['done last'], ['quitting'], ['quitting still']]);
});

test.each([
  ['dies', 'SIGKILL', 1],
  ['is asked to end, as at a logout', 'SIGTERM', 0],
])('the host shuts down gracefully when its browser %s', async (_, signal, code) => {
  const { reports, errors, exit, isOpen } = start();
  await isOpen();
  const [browser] = browserProcesses(folder);
  process.kill(browser as number, signal);
  expect(await exit).toBe(code);
  // Checks both directions: the message must appear after the kill and be absent after the polite
  // end.
  expect((await errors).includes('The browser that draws the windows has ended')).toBe(code === 1);
  // No goodbye is expected in either case, but both quit handlers still run.
  expect(reports).toEqual([['open'], ['quitting'], ['quitting still']]);
});
