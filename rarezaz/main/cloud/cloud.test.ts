import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { refuse } from '#demo-service/http.ts';
import { computeSpecRequirements } from '#platform/dsl/compatibility/requirements.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { type CloudClient, openCloudClient } from './cloud.ts';

let service: CloudService;
let userData: string;

beforeEach(async () => {
  service = await CloudService.start();
  userData = mkdtempSync(join(tmpdir(), 'kivo-cloud-'));
});
afterEach(async () => {
  await service.close();
  rmSync(userData, { recursive: true });
});

const newShell = (options = {}) => new RecordingShell({ paths: { userData }, ...options });
const offline = 'http://127.0.0.1:9';

async function openClient(shell: RecordingShell, address: string): Promise<CloudClient> {
  const cloud = openCloudClient(shell, address);
  await cloud.tokenLoaded;
  return cloud;
}

async function signedIn(shell = newShell()): Promise<CloudClient> {
  const cloud = await openClient(shell, service.url);
  await cloud.setToken(service.issueToken());
  return cloud;
}

/** Records a client's events in order. */
function eventsOf(cloud: CloudClient): unknown[] {
  const events: unknown[] = [];
  cloud.on('auth-lost', () => events.push('auth-lost'));
  cloud.on('upgrade-required', event => events.push(event));
  return events;
}

describe('signing in and out', () => {
  test('a token is trimmed, and restored for the same host and service only', async () => {
    const shell = newShell();
    const cloud = await openClient(shell, `${service.url}/`);
    expect(cloud.status()).toEqual({ baseUrl: service.url, loggedIn: false, upgradeRequired: false });
    expect(await cloud.me()).toBeNull();
    expect(service.calls).toEqual([]);

    await cloud.setToken(`  ${service.issueToken()}\n`);
    expect(await cloud.me()).toMatchObject({ username: 'demo' });
    await expect(cloud.setToken(' \n')).rejects.toThrow('empty token');
    await expect(cloud.setToken('copied in\ntwo lines')).rejects.toThrow('invalid token');
    expect(cloud.status().loggedIn).toBe(true);

    expect(await (await openClient(shell, service.url)).me()).toMatchObject({ username: 'demo' });
    expect((await openClient(shell, offline)).status().loggedIn).toBe(false);
    expect((await openClient(newShell({ paths: { userData: tmpdir() } }), service.url)).status().loggedIn).toBe(false);
  });

  test("the user's name is remembered across starts, until they sign out", async () => {
    const shell = newShell();
    const cloud = await signedIn(shell);
    const changed = vi.fn();
    cloud.account.on('changed', changed);
    await cloud.me();
    await cloud.me();
    expect(changed).toHaveBeenCalledOnce();
    const later = openCloudClient(shell, offline);
    expect(later.account.profile).toEqual({ name: 'Demo account', avatar: null });
    cloud.logout();
    expect(openCloudClient(shell, offline).account.profile).toEqual({ name: null, avatar: null });
  });

  test('a token that the keyring returns late does not undo a sign-out', async () => {
    const shell = newShell();
    await signedIn(shell);
    const cloud = openCloudClient(shell, service.url);
    cloud.logout();
    await cloud.tokenLoaded;
    expect(cloud.status().loggedIn).toBe(false);
    await vi.waitFor(() => expect(shell.secrets.size).toBe(0));
  });

  test('until the keyring has answered, calls wait instead of failing as signed out', async () => {
    const shell = newShell();
    const stored = Promise.withResolvers<string>();
    if (shell.credentials) shell.credentials.get = () => stored.promise;
    const cloud = openCloudClient(shell, service.url);
    const turn = { appId: 'app', sessionId: 'session', agentName: 'helper' };
    const calls = [
      cloud.listOwnApps(),
      cloud.agentOutcomes('session'),
      cloud.dispatchPlatformOp('platform.ai.generate', { prompt: 'x' }, { appId: 'app' }),
      all(cloud.invokeAgent({ ...turn, prompt: 'Hello', device: { toolRelay: true } })),
    ];
    // Naming is optional, and the chats are fetched again after a late sign-in.
    expect(await cloud.nameSessionText({ appId: 'app', contextText: 'x', locale: null })).toEqual({ outcome: 'skip' });
    expect(await cloud.agentMessages('app', 'session', ['helper'])).toEqual({});
    expect(service.calls).toEqual([]);
    stored.resolve(service.issueToken());
    const said = expect.objectContaining({ ev: { type: 'assistant-text', text: 'You said: Hello' } });
    expect(await Promise.all(calls)).toEqual([
      { apps: [] },
      [],
      { ok: true, value: { text: 'An answer to: x' } },
      expect.arrayContaining([said]),
    ]);

    cloud.logout();
    await expect(cloud.agentOutcomes('session')).rejects.toMatchObject({ code: 'not_signed_in' });
  });

  test('signing out revokes the token, and succeeds without the service', async () => {
    const shell = newShell();
    const cloud = await signedIn(shell);
    const [token] = shell.secrets.values();
    expect(await cloud.logoutRemote()).toMatchObject({ loggedIn: false });
    expect(
      (await fetch(`${service.url}/api/rarezaz/me`, { headers: { authorization: `Bearer ${token}` } })).status,
    ).toBe(401);
    await vi.waitFor(() => expect(shell.secrets.size).toBe(0));

    const lost = await openClient(shell, offline);
    await lost.setToken('any');
    using warn = vi.spyOn(console, 'warn').mockReturnValue();
    expect(await lost.logoutRemote()).toMatchObject({ loggedIn: false });
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('could not revoke'), expect.any(String));
  });

  test('signing out times out if the service hangs', async () => {
    const cloud = await signedIn();
    const asked = Promise.withResolvers<void>();
    service.answerWith('/api/rarezaz/device-token/current', () => {
      asked.resolve();
      return new Promise(() => {});
    });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const signedOut = cloud.logoutRemote();
    await asked.promise;
    vi.advanceTimersByTime(3000);
    expect(await signedOut).toMatchObject({ loggedIn: false });
  });

  test.each([
    { name: 'moves into the store', left: ' old-token\n', kept: 'old-token', fileStays: false },
    { name: 'gives way to the stored one', left: 'old-token', stored: 'stored', kept: 'stored', fileStays: false },
    { name: 'goes when it is blank', left: ' \n', kept: undefined, fileStays: false },
    { name: 'stays while there is no store', left: 'old-token', kept: 'old-token', noStore: true, fileStays: true },
    { name: 'stays while the store is locked', left: 'old-token', kept: 'old-token', locked: true, fileStays: true },
  ])('a plain token file of an earlier host $name', async ({ left, stored, kept, noStore, locked, fileStays }) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const shell = newShell(noStore && { without: ['credentials'] });
    if (stored) await (await openClient(shell, service.url)).setToken(stored);
    if (locked && shell.credentials) shell.credentials.set = async () => Promise.reject(new Error('locked'));
    const file = join(userData, 'device-token');
    writeFileSync(file, left);

    const cloud = await openClient(shell, service.url);
    expect(existsSync(file)).toBe(fileStays);
    await cloud.appData('any').catch(() => {});
    expect(service.calls[0]?.headers.get('authorization')).toBe(kept ? `Bearer ${kept}` : null);
    // The service rejected this token, so the file must not restore it.
    await vi.waitFor(() => expect(existsSync(file)).toBe(false));
  });
});

describe('401 and 426 responses', () => {
  test('concurrent 401s sign out once, and a late 401 keeps a newer token', async () => {
    const cloud = await signedIn();
    const events = eventsOf(cloud);
    const arrived = Promise.withResolvers<void>();
    const answer = Promise.withResolvers<void>();
    service.answerWith('/api/rarezaz/apps', async () => {
      arrived.resolve();
      await answer.promise;
      return refuse(401, 'Unknown token');
    });
    const late = cloud.listOwnApps();
    await arrived.promise;
    const successor = service.issueToken();
    await cloud.setToken(successor);
    answer.resolve();
    await expect(late).rejects.toMatchObject({ message: 'Unknown token', status: 401 });
    expect([cloud.status().loggedIn, events]).toEqual([true, []]);

    service.revokeToken(successor);
    expect(await Promise.all([cloud.me(), cloud.me()])).toEqual([null, null]);
    expect([cloud.status().loggedIn, events]).toEqual([false, ['auth-lost']]);
    await expect(cloud.listOwnApps()).rejects.toMatchObject({
      message: 'Sign in to Kivo to use this',
      status: 401,
      code: 'not_signed_in',
    });
  });

  test('a sign-in during a pending sign-out is kept', async () => {
    const cloud = await signedIn();
    service.answerWith('/api/rarezaz/device-token/current', async () => {
      await cloud.setToken(service.issueToken());
      return {};
    });
    expect(await cloud.logoutRemote()).toMatchObject({ loggedIn: true });
  });

  test('no requests are sent after a 426', async () => {
    const cloud = await signedIn();
    const events = eventsOf(cloud);
    service.requiredHostVersion = '9.0.0';
    await expect(cloud.checkUpdates([])).rejects.toMatchObject({
      message: 'Kivo Rarezaz must be updated',
      status: 426,
      code: 'upgrade_required',
    });
    expect(events).toEqual([{ minHostVersion: '9.0.0' }]);

    const sent = service.calls.length;
    await expect(cloud.tierAccess()).rejects.toThrow('Kivo Rarezaz must be updated before it can talk to the cloud');
    expect(await cloud.logoutRemote()).toEqual({ baseUrl: service.url, loggedIn: false, upgradeRequired: true });
    expect(service.calls.length).toBe(sent);
  });
});

describe('calls', () => {
  test('an own app is created, read, published, packed and verified', async () => {
    const cloud = await signedIn();
    const appId = await cloud.createApp({ target: 'rarezaz', prompt: 'A list of plants' });
    expect(service.calls.at(-1)?.json()).toEqual({ target: 'rarezaz', prompt: 'A list of plants' });
    expect((await cloud.listOwnApps()).apps).toMatchObject([{ id: appId, landingPath: `/apps/${appId}` }]);
    expect((await cloud.ownAppSpec(appId)).spec).toMatchObject({ meta: { id: appId } });
    await expect(cloud.downloadPackage(appId, 'latest')).rejects.toMatchObject({ status: 404, code: 'unpublished' });
    service.publish(appId, 'v1');
    expect(
      Buffer.from(await cloud.downloadPackage(appId, 'latest'))
        .subarray(0, 2)
        .toString(),
    ).toBe('PK');
    expect((await cloud.checkUpdates([{ appId, versionId: null }])).updates).toMatchObject([{ latestVersionId: 'v1' }]);
  });

  test('ids and names are encoded as one path segment', async () => {
    const cloud = await signedIn();
    const app = service.addApp({ meta: { id: 'plants & co', name: 'Plants' } });
    app.assets.set('a/b ü.svg', { bytes: new Uint8Array([1]), mimeType: 'image/svg+xml; charset=utf-8' });
    expect(await cloud.fetchAppAsset(app.id, 'a/b ü.svg')).toEqual({
      bytes: new Uint8Array([1]),
      mimeType: 'image/svg+xml',
    });
  });

  test('fetches an image that the service generated for an app', async () => {
    const cloud = await signedIn();
    const made = await cloud.dispatchPlatformOp('platform.ai.generateImage', { prompt: 'A rose' }, { appId: 'app' });
    const [[fileId = ''] = []] = service.files;
    expect(made).toMatchObject({ ok: true, value: { fileId } });
    expect(await cloud.fetchAppFile('app', fileId)).toMatchObject({ mimeType: 'image/svg+xml' });
  });

  test('one odd entry or detail costs a reply nothing else', async () => {
    using warn = vi.spyOn(console, 'warn').mockReturnValue();
    const cloud = await signedIn();
    const requires = computeSpecRequirements({ version: '0.1' });
    const update = { appId: 'a', latestVersionId: 'v2', requires };
    const app = { id: 'a', name: 'Notes', description: null, target: 'web', updatedAt: '', publishedVersionId: null };
    const tier = { tier: 'basic', state: 'tokens', remainingTokens: 5, capTokens: 9 };
    const asked = { id: 'm1', role: 'user', text: 'Hello', attachments: [] };
    const outcome = { invokeId: 'i1', agentName: 'guide', status: 'ok', output: [1], at: 7 };
    const cases = [
      [
        '/api/rarezaz/updates',
        { updates: [update, { ...update, latestVersionId: null }, { ...update, requires: 7 }, null] },
        () => cloud.checkUpdates([]),
        { updates: [update] },
      ],
      [
        '/api/rarezaz/revocations',
        { revoked: ['a', { appId: 7 }, { appId: 'b' }] },
        () => cloud.checkRevocations([]),
        { revoked: [{ appId: 'b' }] },
      ],
      [
        '/api/rarezaz/verify',
        { ok: true, provenance: 7, author: { username: 'ada' } },
        () => cloud.verifyPackage({ manifest: {}, signature: {}, contentHash: '' }),
        { ok: true },
      ],
      [
        '/api/rarezaz/me',
        { user: { id: 'u1', username: { first: 'Ada' }, email: 'ada@example.org', role: 7 } },
        () => cloud.me(),
        { id: 'u1', username: null, displayName: null, avatarUrl: null, email: 'ada@example.org' },
      ],
      [
        '/api/rarezaz/apps',
        {
          apps: [
            { ...app, landingPath: '/a', description: { en: 'All' } },
            { ...app, landingPath: null },
          ],
        },
        () => cloud.listOwnApps(),
        { apps: [{ ...app, landingPath: '/a' }] },
      ],
      [
        '/api/usage/tier-access',
        { tiers: [{ ...tier, tier: 'gold' }, tier], creditBalanceMicro: null },
        () => cloud.tierAccess(),
        { tiers: [tier], creditBalanceMicro: 0 },
      ],
      [
        '/api/apps/a/data',
        { collections: { items: [{ _id: 'r1' }, 'row'], broken: null } },
        () => cloud.appData('a'),
        { items: [{ _id: 'r1' }] },
      ],
      [
        '/api/agent/outcome',
        { outcomes: [{ ...outcome, at: 'now' }, outcome] },
        () => cloud.agentOutcomes('s1'),
        [outcome],
      ],
      [
        '/api/rarezaz/sessions/s1/agent-messages',
        { agents: { guide: [asked, { ...asked, text: {} }], helper: 'none' } },
        () => cloud.agentMessages('a', 's1', ['guide']),
        { guide: [asked] },
      ],
    ] as const;
    for (const [path, body, call, expected] of cases) {
      service.answerWith(path, () => body);
      expect(await call(), path).toEqual(expected);
    }
    expect(warn).toHaveBeenCalledWith(expect.stringMatching(/^Ignored 3 malformed entries, the first at 1: /));

    for (const body of ['{"apps": null}', '<html>Welcome to our Wi-Fi</html>']) {
      service.answerWith('/api/rarezaz/apps', () => new Response(body));
      await expect(cloud.listOwnApps()).rejects.toMatchObject({ name: 'CloudError', code: 'invalid_reply' });
    }
  });

  test.each([
    ['unpacks to more than 64 MiB', () => Buffer.alloc(65 * 1024 * 1024)],
    ['holds millions of values', () => Buffer.from(`[${'{},'.repeat(2_000_000)}0]`)],
  ])('a reply that %s is refused', async (_, body) => {
    const cloud = await signedIn();
    const headers = { 'content-encoding': 'gzip' };
    service.answerWith('/api/rarezaz/apps', () => new Response(gzipSync(body()), { headers }));
    await expect(cloud.listOwnApps()).rejects.toMatchObject({
      message: 'The Kivo service sent more data than Kivo Rarezaz can take',
      code: 'reply_too_large',
    });
  });

  test('expected error statuses map to empty results', async () => {
    const cloud = await signedIn();
    expect(await cloud.fetchAppAsset('none', 'logo.png')).toBeNull();
    await cloud.deleteSessionAnchor('unknown');
    const sent = service.calls.length;
    expect(await cloud.agentMessages('app', 'session', [])).toEqual({});
    expect(service.calls.length).toBe(sent);

    service.answerWith('/api/apps/none/asset/logo.png', () => new Response('broken', { status: 500 }));
    await expect(cloud.fetchAppAsset('none', 'logo.png')).rejects.toMatchObject({
      message: 'asset logo.png: HTTP 500',
      status: 500,
    });
    service.answerWith('/api/agent/outcome', () => refuse(503, 'resting'));
    await expect(cloud.agentOutcomes('session')).rejects.toMatchObject({ message: 'HTTP 503', status: 503 });
    service.answerWith('/api/apps', () => ({}));
    await expect(cloud.createApp({})).rejects.toThrow('create app: no id in response');
  });

  test('operations and session naming never reject, even offline', async () => {
    const cloud = await signedIn();
    const run = (on: CloudClient) => on.dispatchPlatformOp('platform.ai.generate', { prompt: 'x' }, { appId: 'app' });
    const text = { appId: 'app', contextText: 'Monday plan', locale: null };
    expect(await run(cloud)).toEqual({ ok: true, value: { text: 'An answer to: x' } });
    expect(await cloud.nameSessionText(text)).toEqual({ outcome: 'named', name: 'Monday plan' });

    service.answerWith('/api/run/operation', () => refuse(402, 'No credits left', 'insufficient_credits'));
    expect(await run(cloud)).toEqual({
      ok: false,
      error: 'No credits left',
      code: 'insufficient_credits',
      expected: true,
    });

    const lost = await openClient(newShell(), offline);
    await lost.setToken('any');
    const noAnswer = {
      ok: false,
      error: expect.stringMatching(/^network error: .+ \(.+\)$/),
      code: 'offline',
      expected: true,
    };
    expect(await run(lost)).toEqual(noAnswer);
    const halfAnAnswer = new ReadableStream({
      start: body => body.enqueue(Buffer.from('{"result": ')),
      pull: body => body.error(new Error('power cut')),
    });
    service.answerWith('/api/run/operation', () => new Response(halfAnAnswer));
    expect(await run(cloud)).toEqual(noAnswer);
    expect(await lost.nameSessionText(text)).toEqual({ outcome: 'skip' });
  });
});

async function all<Item>(items: AsyncIterable<Item>): Promise<Item[]> {
  const read: Item[] = [];
  for await (const item of items) read.push(item);
  return read;
}

describe('streams', () => {
  const turn = { appId: 'app', sessionId: 'session', agentName: 'helper' };
  const invoke = { ...turn, prompt: 'Hello', device: { toolRelay: true } } as const;
  const build = { appId: 'app', sessionId: 'session', prompt: 'A button', modelTier: 'basic' } as const;

  test('a turn can be resumed from any sequence number', async () => {
    const cloud = await signedIn();
    const items = await all(cloud.invokeAgent(invoke));
    expect(items).toMatchObject([
      { ev: { type: 'assistant-text', text: 'You said: Hello' }, seq: 0 },
      { ev: { type: 'result' }, seq: 1 },
      { ev: { type: 'done' }, seq: 2 },
    ]);
    expect(await all(cloud.reattachAgent({ ...turn, fromSeq: 1 }))).toEqual(items.slice(2));
    expect(await all(cloud.reattachAgent(turn))).toEqual(items);
  });

  test('malformed agent events are skipped, unless they end the turn', async () => {
    const cloud = await signedIn();
    service.scripts.agent = async function* () {
      yield { type: 'assistant-text', text: 7 };
      yield { type: 'binding', updates: null };
      yield { type: 'from-a-newer-service', detail: 1 };
      yield { type: 'error' };
    } as unknown as typeof service.scripts.agent;
    expect((await all(cloud.invokeAgent(invoke))).map(({ ev }) => ev)).toEqual([
      { type: 'from-a-newer-service', detail: 1 },
      { type: 'error', message: 'stream error' },
    ]);
  });

  test('a rejected turn yields an error event for agents and throws for other streams', async () => {
    const cloud = await signedIn();
    service.answerWith('/api/agent/invoke', () => refuse(402, 'No credits left'));
    expect(await all(cloud.invokeAgent(invoke))).toEqual([
      { ev: { type: 'error', message: 'No credits left' }, seq: null },
    ]);
    service.answerWith('/api/agent/invoke', () => new Response('<html>', { status: 500 }));
    expect(await all(cloud.invokeAgent(invoke))).toEqual([{ ev: { type: 'error', message: 'HTTP 500' }, seq: null }]);
    service.answerWith('/api/run/ai/stream', () => refuse(402, 'No credits left', 'insufficient_credits'));
    await expect(all(cloud.streamAi({ appId: 'app', params: {} }))).rejects.toMatchObject({
      status: 402,
      code: 'insufficient_credits',
    });
    await cloud.logoutRemote();
    await expect(all(cloud.builderInvoke(build))).rejects.toMatchObject({ code: 'not_signed_in' });
  });

  test('a connection that died while the machine slept is noticed soon after', async () => {
    const cloud = await signedIn();
    service.scripts.agent = async function* () {
      yield { type: 'assistant-text', text: 'Half a' };
      await new Promise(() => {});
    };
    vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    const items = cloud.invokeAgent(invoke);
    await items.next();
    const rest = items.next();
    vi.setSystemTime(Date.now() + 60_000);
    vi.advanceTimersByTime(6000);
    await expect(rest).rejects.toThrow('the connection was lost');
    expect(vi.getTimerCount()).toBe(0);
  });

  test('a dropped connection ends a Builder stream silently and fails an agent stream', async () => {
    const cloud = await signedIn();
    async function* breaksOff() {
      yield { type: 'assistant-text', text: 'Half a' };
      throw new Error('power cut');
    }
    service.scripts.agent = breaksOff;
    service.scripts.builder = breaksOff;
    expect(await all(cloud.builderInvoke(build))).toHaveLength(1);
    await expect(all(cloud.invokeAgent(invoke))).rejects.toThrow();
  });
});
