import { afterEach, describe, expect, test, vi } from 'vitest';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';
import {
  type RecordingOptions,
  RecordingShell,
  type RecordingUpdateClient,
} from '#test/fakes/shell/recording-shell.ts';
import { UpdateWindow } from './update-window.ts';
import { HostUpdater } from './updater.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** By default, a packaged host in an AppImage. */
function setUp(options: RecordingOptions = {}, env: Record<string, string> = {}) {
  for (const [name, value] of Object.entries({ APPIMAGE: '/apps/Host.AppImage', ...env })) vi.stubEnv(name, value);
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const shell = new RecordingShell({ isPackaged: true, ...options });
  const window = new UpdateWindow({ shell, linkRule: { onLink() {} }, title: 'Software Update', onFocus() {} });
  const states: UpdateState[] = [];
  const onChange = (state: UpdateState) => {
    states.push(state);
    window.onState(state);
  };
  const updater = new HostUpdater({ shell, locale: 'en', window, onChange });
  const client = shell.updates as RecordingUpdateClient;
  const progress = (percent: number) =>
    client.emit('progress', { percent, transferred: percent * 10, total: 1000, bytesPerSecond: 5 });
  return { shell, window, updater, client, states, progress };
}

const offline = () => Promise.reject(new Error('offline'));
const neverChecked = { phase: 'idle', checkedAt: null };

test.each<[RecordingOptions, Record<string, string>, string | undefined]>([
  [{ isPackaged: false }, {}, 'unpackaged'],
  [{}, { KIVO_RAREZAZ_SMOKE: '1' }, 'unpackaged'],
  [{ platform: 'darwin', execPath: '/Volumes/Kivo/host' }, {}, 'move-to-applications'],
  [{ platform: 'darwin', execPath: '/private/AppTranslocation/1/host' }, {}, 'move-to-applications'],
  [{}, { APPIMAGE: '' }, 'platform'],
  [{}, { APPIMAGE: '', KIVO_UPDATE_SIMULATE: 'none' }, 'platform'],
  [{ without: ['updates'] }, {}, 'platform'],
  [{ execPath: '/Volumes/host' }, {}, undefined],
  [{ platform: 'win32' }, { APPIMAGE: '' }, undefined],
])('with %j and %j, the unsupported reason for self-update is %s', async (options, env, reason) => {
  const { updater, states } = setUp(options, env);
  expect(await updater.check(true)).toEqual(reason ? { phase: 'unsupported', reason } : neverChecked);
  expect(states.length > 0).toBe(!reason);
});

describe('a check', () => {
  test('runs after 15 seconds and then every 4 hours, until stopped', async () => {
    const { updater, client } = setUp();
    const checksAfter = (ms: number) => vi.advanceTimersByTimeAsync(ms).then(() => client.checks);
    updater.start();
    expect([await checksAfter(14_999), await checksAfter(1)]).toEqual([0, 1]);
    expect(await checksAfter(8 * 3_600_000 - 15_000)).toBe(3);
    updater.stop();
    expect(await checksAfter(24 * 3_600_000)).toBe(3);
  });

  test('fails silently in the background and keeps the last check time, but shows when manual', async () => {
    const { updater, client } = setUp();
    client.nextCheck = async () => client.emit('none-available');
    const upToDate = { phase: 'idle', checkedAt: new Date().toISOString() };
    expect(await updater.check(false)).toEqual(upToDate);
    vi.advanceTimersByTime(1000);
    client.nextCheck = offline;
    expect(await updater.check(true)).toEqual({ phase: 'error', message: 'offline' });
    expect(await updater.check(false)).toEqual(upToDate);
  });

  test('is shared by concurrent callers, and becomes manual if one of them is', async () => {
    const { updater, client } = setUp();
    client.nextCheck = offline;
    const background = updater.check(false);
    expect(updater.state).toEqual({ phase: 'checking' });
    const failed = { phase: 'error', message: 'offline' };
    expect(await Promise.all([background, updater.check(true), updater.check(false)])).toEqual(Array(3).fill(failed));
    expect(client.checks).toBe(1);
  });
});

describe('a download', () => {
  test('changes the state by whole percents only, and blocks further checks', async () => {
    const { updater, client, states, progress } = setUp();
    client.emit('available', { version: '2.0.0' });
    for (const percent of [0.5, 10.2, 10.9]) progress(percent);
    const downloading = { phase: 'downloading', version: '2.0.0' };
    expect(await updater.check(true)).toMatchObject(downloading);
    client.emit('downloaded', { version: '2.0.0' });
    progress(100);
    await updater.check(true);
    expect(states).toEqual([
      { ...downloading, percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 },
      { ...downloading, percent: 10, transferred: 102, total: 1000, bytesPerSecond: 5 },
      { phase: 'ready', version: '2.0.0' },
    ]);
    expect(client.checks).toBe(0);
  });

  test('that fails shows, even after a background check; one that is cancelled does not', async () => {
    const { updater, client } = setUp();
    client.nextCheck = async () => client.emit('available', { version: '2.0.0' });
    await updater.check(false);
    client.emit('error', new Error('disk full'));
    expect(updater.state).toEqual({ phase: 'error', message: 'disk full' });
    await updater.check(false);
    client.emit('cancelled');
    expect(updater.state).toEqual(neverChecked);
  });

  test('is announced once for each version, unless the update window already shows it', () => {
    const { shell, client } = setUp();
    for (const version of ['2.0.0', '2.0.0']) client.emit('downloaded', { version });
    expect(shell.notified).toMatchObject([{ title: 'Kivo Rarezaz 2.0.0 has been downloaded' }]);
    shell.notified[0]?.onClick?.();
    client.emit('downloaded', { version: '2.1.0' });
    shell.opened[0]?.close();
    client.emit('downloaded', { version: '2.1.0' });
    expect(shell.notified).toHaveLength(1);
  });

  test('is installed after the reply, and a failed install shows', () => {
    const { updater, client } = setUp();
    client.emit('downloaded', { version: '2.0.0' });
    updater.install();
    expect(client.installs).toBe(0);
    vi.runAllTimers();
    expect(client.installs).toBe(1);
    client.emit('error', new Error('read-only'));
    expect(updater.state).toEqual({ phase: 'error', message: 'read-only' });
  });
});

test('the update window exists once, and mirrors the download on the taskbar while it is open', () => {
  const { shell, updater, client, progress } = setUp();
  client.emit('available', { version: '2.0.0' });
  updater.checkInteractive();
  const [panel] = shell.opened;
  if (!panel) throw new Error('no window');
  panel.isMinimized = true;
  updater.checkInteractive();
  expect([shell.opened.length, panel.isMinimized, client.checks]).toEqual([1, false, 0]);

  const shownAfter = (step: () => void) => {
    step();
    return panel.progress;
  };
  expect(shownAfter(() => progress(40))).toBe(0.4);
  expect(shownAfter(() => client.emit('error', new Error('cut')))).toBeUndefined();
  expect(shownAfter(() => client.emit('available', { version: '2.0.0' }))).toBe(0.01);
  expect(shownAfter(() => panel.close())).toBeUndefined();
  expect(shownAfter(() => progress(50))).toBeUndefined();
  updater.checkInteractive();
  expect(shell.opened).toHaveLength(2);
});

test.each<[NodeJS.Platform, boolean, number, boolean, boolean, string[]]>([
  // Platform, confirmed, chosen button, the move fails, result, dialogs.
  ['linux', false, 0, false, false, []],
  ['darwin', true, 1, false, true, []],
  ['darwin', false, 0, false, true, ['question']],
  ['darwin', false, 1, false, false, ['question']],
  ['darwin', true, 0, true, false, ['warning']],
])('moving to Applications on %s (case %#)', async (platform, confirmed, button, fails, result, dialogs) => {
  const { shell, updater } = setUp({ platform });
  shell.answers.messageBox = button;
  if (fails) Object.assign(shell, { moveToApplicationsFolder: offline });
  expect(await updater.moveToApplications(confirmed)).toBe(result);
  expect(shell.dialogs).toMatchObject(dialogs.map(kind => ({ kind })));
});

test.each([
  ['error', 2, { phase: 'error', message: 'net::ERR_INTERNET_DISCONNECTED (simulated)' }],
  ['none', 2, { phase: 'idle', checkedAt: expect.any(String) }],
  ['download', 103, { phase: 'ready', version: '3.1.0' }],
])('the simulated mode "%s" works from the sources, in smoke mode too', async (mode, changes, last) => {
  const env = { KIVO_UPDATE_SIMULATE: mode, KIVO_UPDATE_SIMULATE_VERSION: '3.1.0', KIVO_RAREZAZ_SMOKE: '1' };
  const { updater, states } = setUp({ isPackaged: false }, env);
  updater.checkInteractive();
  await vi.advanceTimersByTimeAsync(1199);
  expect(states).toEqual([{ phase: 'checking' }]);
  await vi.advanceTimersByTimeAsync(1 + 600 + 100 * 80);
  expect([states.length, updater.state]).toEqual([changes, last]);
});
