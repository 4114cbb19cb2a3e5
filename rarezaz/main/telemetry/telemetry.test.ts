import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { plainReply, type Reply, startUpstream } from '#test/fakes/upstream.ts';
import { DurableSignalStore, type Signal } from './signal-store.ts';
import { Telemetry, trackUpdateState } from './telemetry.ts';
import { TelemetryClient } from './telemetry-client.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kivo-telemetry-'));
  vi.stubEnv('KIVO_RAREZAZ_TELEMETRY_APP_ID', 'analytics-app');
  vi.stubEnv('KIVO_RAREZAZ_TELEMETRY_URL', 'http://127.0.0.1:9/');
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

const statePath = () => join(folder, 'telemetry.json');
const queuePath = () => join(folder, 'telemetry-queue.json');
const read = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
const queued = (): Signal[] => (existsSync(queuePath()) ? read(queuePath()).signals : []);
const types = (signals: readonly Signal[]) => signals.map(({ type }) => type);
const open = () => new Telemetry(folder, { shell: new RecordingShell(), locale: 'ja', isSignedIn: () => true });

describe('the state file', () => {
  test('keeps the identity and the opt-out, and reports a host update once', () => {
    writeFileSync(statePath(), JSON.stringify({ installId: 'me', enabled: false, lastHostVersion: '0.9.0' }));
    expect(open()).toMatchObject({ enabled: false, updatedFrom: '0.9.0' });
    expect(open()).toMatchObject({ enabled: false, updatedFrom: null });
    expect(read(statePath())).toEqual({ installId: 'me', enabled: false, lastHostVersion: HOST_VERSION });
  });

  test.each(['{"installId": "m', '{"installId": "", "enabled": false}', 'null'])('%s starts a new identity', text => {
    writeFileSync(statePath(), text);
    expect(open()).toMatchObject({ enabled: true, updatedFrom: null });
    expect(read(statePath()).installId).toMatch(/^[0-9a-f-]{36}$/);
  });

  test.each([
    ['KIVO_RAREZAZ_TELEMETRY_APP_ID', ''],
    ['KIVO_RAREZAZ_TELEMETRY_APP_ID', undefined],
    ['KIVO_RAREZAZ_SMOKE', '1'],
  ])('is all that is written when %s is %j', (name, value) => {
    vi.stubEnv(name, value);
    const telemetry = open();
    telemetry.track('Host.launched');
    expect([telemetry.available, readdirSync(folder)]).toEqual([false, ['telemetry.json']]);
  });

  test('and the queue only cause warnings when they cannot be written', () => {
    for (const path of [statePath(), queuePath()]) mkdirSync(`${path}.tmp`);
    open().track('Host.launched');
    expect(vi.mocked(console.warn).mock.calls.map(([line]) => line)).toEqual([
      '[telemetry] could not save state:',
      '[telemetry] could not persist the queue:',
    ]);
  });
});

test('a signal has the hashed install id and only text parameters', () => {
  open().track('Host.launched', { count: 3, list: [1], none: null, 'TelemetryDeck.RunContext.locale': undefined });
  const [signal] = queued();
  expect(signal).toMatchObject({
    clientUser: createHash('sha256').update(read(statePath()).installId).digest('hex'),
    appID: 'analytics-app',
    isTestMode: true,
    payload: {
      count: '3',
      list: '[1]',
      'Kivo.signedIn': 'true',
      'TelemetryDeck.Device.platform': 'Linux',
      'TelemetryDeck.Device.systemMajorMinorVersion': '12.3',
      'TelemetryDeck.RunContext.language': 'ja',
    },
  });
  expect(Object.keys(signal?.payload ?? {})).not.toContainEqual(expect.stringMatching(/^none$|\.locale$/));
});

test('installs and update states become signals; error messages are scrubbed', () => {
  const telemetry = open();
  for (const result of [{ ok: true }, { ok: false, reason: 'cancelled' }, { ok: false, reason: 'revoked' }]) {
    telemetry.install('cloud', result as InstallResult);
  }
  trackUpdateState(telemetry, { phase: 'checking' });
  trackUpdateState(telemetry, { phase: 'ready', version: '2.0.0' });
  trackUpdateState(telemetry, { phase: 'error', message: `${homedir()}/a to ${homedir()}/b` });
  telemetry.error('long', 'x'.repeat(400));
  expect(queued()).toMatchObject([
    { type: 'App.installed', payload: { source: 'cloud' } },
    { type: 'App.installFailed', payload: { source: 'cloud', reason: 'revoked' } },
    { type: 'Host.updateDownloaded', payload: { toVersion: '2.0.0' } },
    { payload: { 'TelemetryDeck.Error.id': 'host.update', 'TelemetryDeck.Error.message': '~/a to ~/b' } },
    { payload: { 'TelemetryDeck.Error.message': `${'x'.repeat(300)}…` } },
  ]);
});

test('signals share a request after 10 seconds, are retried every 5 minutes, and stop at an opt-out', async () => {
  vi.useFakeTimers();
  const post = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
  const postsAfter = async (ms: number) => {
    post.mockClear();
    await vi.advanceTimersByTimeAsync(ms);
    return post.mock.calls.map(([, init]) => types(JSON.parse(init?.body as string)));
  };
  open().track('earlier run');
  vi.clearAllTimers();
  const telemetry = open();
  telemetry.start();
  expect(await postsAfter(9999)).toEqual([]);
  telemetry.track('first');
  expect(await postsAfter(1)).toEqual([['earlier run', 'first']]);
  expect(await postsAfter(290_000)).toEqual([['earlier run', 'first']]);

  telemetry.track('just before');
  telemetry.setEnabled(false);
  telemetry.track('after');
  expect([readdirSync(folder), vi.getTimerCount(), read(statePath()).enabled]).toEqual([['telemetry.json'], 0, false]);
  telemetry.setEnabled(true);
  telemetry.track('again');
  expect(await postsAfter(300_000)).toEqual([['again'], ['again']]);
});

test('the timers do not keep the process alive', () => {
  const timers = () => process.getActiveResourcesInfo().filter(kind => kind === 'Timeout').length;
  const telemetry = open();
  const before = timers();
  telemetry.start();
  expect(timers()).toBe(before);
  telemetry.dispose();
});

describe('the queue', () => {
  async function openClient(reply: Reply) {
    const service = await startUpstream(reply);
    const store = new DurableSignalStore(queuePath());
    const options = { appId: 'app', clientUser: 'me', isTestMode: false, defaultParameters: () => ({}) };
    return { service, store, client: new TelemetryClient({ ...options, store, target: service.url }) };
  }

  test.each<[string, Reply, string, string[]]>([
    ['200', plainReply('OK'), 'sent', ['meanwhile']],
    ['400', plainReply('', 400), 'dropped', ['meanwhile']],
    ['408', plainReply('', 408), 'retry', ['a', 'b', 'meanwhile']],
    ['429', plainReply('', 429), 'retry', ['a', 'b', 'meanwhile']],
    ['503', plainReply('', 503), 'retry', ['a', 'b', 'meanwhile']],
    ['a dropped connection', response => response.destroy(), 'retry', ['a', 'b', 'meanwhile']],
  ])('after %s', async (_, reply, outcome, left) => {
    const { service, store, client } = await openClient(reply);
    expect(await client.flush()).toBe('empty');
    for (const type of ['a', 'b']) client.signal(type);
    const flushed = client.flush();
    client.signal('meanwhile');
    expect(types(queued())).toEqual(['a', 'b', 'meanwhile']);
    expect(await Promise.all([flushed, client.flush()])).toEqual([outcome, outcome]);
    expect(service.bodies().map(types)).toEqual([['a', 'b']]);
    expect([types(queued()), types(store.values())]).toEqual([left, left]);
  });

  test('stays deleted when a request that was in flight at the opt-out fails', async () => {
    const { store, client } = await openClient(plainReply('', 503));
    client.signal('a');
    const flushed = client.flush();
    store.discard();
    await flushed;
    expect([store.pendingCount, readdirSync(folder)]).toEqual([0, []]);
  });

  test('holds the newest 1000 signals of the last 30 days, counting those in flight', () => {
    const signal = (type: string, days = 29) =>
      ({ type, receivedAt: new Date(Date.now() - days * 86_400_000).toISOString() }) as Signal;
    const recent = Array.from({ length: 1200 }, (_, index) => signal(`${index}`));
    const unusable = [signal('old', 31), { type: 'undated', receivedAt: 'soon' }, null];
    writeFileSync(queuePath(), JSON.stringify({ signals: [...recent, ...unusable] }));
    const store = new DurableSignalStore(queuePath());
    expect(store.values()).toEqual(recent.slice(200));
    store.clear();
    store.push(signal('no room'));
    expect(queued()).toEqual(recent.slice(200));
  });
});
