/*
 * Drives AppImageUpdater from check to quit against a local server, with real files in a temporary
 * folder and a freshly generated signing key. setUp gathers the client's events and a rejected
 * check into one outcomes list, so that a test can assert both what was reported and how often.
 * Each test starts with its own folder holding an old image, and the tests that quit the shell
 * then look at whether that image was replaced.
 */
import { spawnSync } from 'node:child_process';
import { generateKeyPairSync, hash, randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { plainReply, type Reply, startUpstream } from '#test/fakes/upstream.ts';
import { AppImageUpdater } from './app-image-updater.ts';
import { FEED_FILE, type Release, writeFeed } from './release-feed.ts';

const keys = generateKeyPairSync('ed25519');
const publicKey = keys.publicKey.export({ type: 'spki', format: 'pem' }).toString();
const newImage = randomBytes(300_000);
/**
 * Newer than the host's 1.9.0 only if the parts are compared as numbers; as text, 1.10.0 would
 * sort first.
 */
const release = { version: '1.10.0', file: 'new.AppImage', size: newImage.length, sha512: hash('sha512', newImage) };
/**
 * The changes are merged before signing, so an altered release still carries a valid signature.
 */
const feed = (changes: Partial<Release> = {}) => plainReply(writeFeed({ ...release, ...changes }, keys.privateKey));
const redirect = (location: string) => plainReply('', 302, { location });
/**
 * Never ends the response, so the download stays open after 150,000 of 300,000 bytes.
 */
const firstHalf: Reply = response => response.write(newImage.subarray(0, 150_000));

let folder: string;
let image: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kivo-update-'));
  image = join(folder, 'Host.AppImage');
  writeFileSync(image, 'old', { mode: 0o700 });
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A host of version 1.9.0. The replies answer its requests in order: the feed, then the image. */
async function setUp(...replies: Reply[]) {
  const server = await startUpstream(...replies);
  const shell = Object.assign(new RecordingShell({ execPath: image }), { appVersion: '1.9.0' });
  const client = new AppImageUpdater(shell, { url: 'https://built-in.invalid/', publicKey });
  client.configure({ feedUrl: `${server.url}/releases`, log() {} });
  const outcomes: string[] = [];
  for (const event of ['downloaded', 'none-available', 'cancelled'] as const)
    client.on(event, () => outcomes.push(event));
  client.on('error', ({ message }) => outcomes.push(`error: ${message}`));
  async function update(): Promise<void> {
    await client.check().catch(({ message }) => outcomes.push(`rejected: ${message}`));
    // check() resolves while the image is still downloading, so the result has to be awaited
    // through the events.
    await vi.waitFor(() => expect(outcomes).not.toEqual([]));
  }
  return { server, shell, client, outcomes, update };
}

const expectOnly = (content: Buffer | string) => {
  expect(readdirSync(folder)).toEqual(['Host.AppImage']);
  expect(readFileSync(image).equals(Buffer.from(content))).toBe(true);
};

test('a newer release is downloaded beside the image, and replaces it when the host quits', async () => {
  // spawnSync returns after the process has exited, so its PID belongs to no running host and the
  // file counts as a leftover to delete.
  writeFileSync(join(folder, `.Host.AppImage.update.${spawnSync('true').pid}`), 'the download of a killed host');
  const { server, shell, client, outcomes, update } = await setUp(feed(), redirect('/mirror'), plainReply(newImage));
  const progress = vi.fn();
  client.on('progress', progress);
  await update();
  expect(outcomes).toEqual(['downloaded']);
  expect(server.requests.map(({ url }) => url)).toEqual([
    `/releases/${FEED_FILE}`,
    '/releases/new.AppImage',
    '/mirror',
  ]);
  expect(progress.mock.lastCall).toMatchObject([{ percent: 100, transferred: 300_000, total: 300_000 }]);
  expect(readFileSync(image, 'utf8')).toBe('old');

  await shell.quit();
  expectOnly(newImage);
  expect(statSync(image).mode & 0o777).toBe(0o700);
});

const otherKey = generateKeyPairSync('ed25519').privateKey;
/**
 * Signed as 1.0.0 and then edited to 2.0.0, which would pass the version comparison, so only the
 * signature check can reject it.
 */
const tampered = writeFeed({ ...release, version: '1.0.0' }, keys.privateKey).replace('1.0.0', '2.0.0');
const cut: Reply = response => response.write(newImage.subarray(0, 1000), () => response.destroy());

// A failure to get a valid feed rejects check(), while one during the image download arrives as an
// error event, hence the two prefixes. The endless download announces 1,000 bytes and fails on the
// first chunk that takes the total past that, without waiting for the response to end.
test.each<[string, Reply[], RegExp]>([
  ['the same version', [feed({ version: '1.9.0' })], /^none-available/],
  ['an older version', [feed({ version: '1.8.9' })], /^none-available/],
  ['a feed signed by someone else', [plainReply(writeFeed(release, otherKey))], /^rejected: .*signature/],
  ['an unsigned feed', [plainReply(writeFeed(release, undefined))], /^rejected: .*signature/],
  ['an old feed with a raised version', [plainReply(tampered)], /^rejected: .*signature/],
  ['a captive portal', [plainReply('<html>')], /^rejected: .*malformed/],
  ['a missing feed', [plainReply('', 404)], /^rejected: HTTP 404/],
  ['a redirect loop', [redirect('/again')], /^rejected: HTTP 302/],
  ['a redirect to plain HTTP', [redirect('http://127.0.0.1.example.org/')], /^rejected: Not an HTTPS/],
  ['an image on plain HTTP', [feed({ file: 'http://example.org/new' })], /^error: Not an HTTPS/],
  ['a wrong hash', [feed(), plainReply(randomBytes(300_000))], /^error: .*checksum/],
  ['a short download', [feed(), plainReply('short')], /^error: .*incomplete/],
  ['a cut connection', [feed(), cut], /^error: terminated: ./],
  ['an endless download', [feed({ size: 1000 }), firstHalf], /^error: .*larger/],
])('%s is reported once and leaves the image untouched', async (_, replies, outcome) => {
  const { shell, outcomes, update } = await setUp(...replies);
  await update();
  await shell.quit();
  expect(outcomes).toEqual([expect.stringMatching(outcome)]);
  expectOnly('old');
});

test('quitting cancels a download', async () => {
  const { shell, client, outcomes } = await setUp(feed(), firstHalf);
  await client.check();
  // Progress proves that bytes have arrived, so quitting interrupts an open download rather than
  // one that hasn't begun.
  await new Promise(resolve => client.on('progress', resolve));
  await shell.quit();
  expect(outcomes).toEqual(['cancelled']);
  expectOnly('old');
});

test('an update that a killed host had downloaded is verified and used, or else downloaded again', async () => {
  const requestsForUpdate = async () => {
    const { server, outcomes, update } = await setUp(feed(), plainReply(newImage));
    await update();
    expect(outcomes).toEqual(['downloaded']);
    return server.requests.length;
  };
  writeFileSync(join(folder, '.Host.AppImage.update'), 'something else');
  // The first run finds a file with the wrong hash and requests feed and image, which makes 2. It
  // leaves the verified file staged, so the second run requests only the feed.
  expect([await requestsForUpdate(), await requestsForUpdate()]).toEqual([2, 1]);
});

test('an update that was changed after its download is not installed, and the host keeps running', async () => {
  const { shell, client, outcomes, update } = await setUp(feed(), plainReply(newImage));
  await update();
  writeFileSync(join(folder, '.Host.AppImage.update'), 'planted');
  const quit = vi.spyOn(shell, 'quit');
  client.quitAndInstall();
  await vi.waitFor(() => expect(outcomes).toEqual(['downloaded', expect.stringMatching(/^error: .*changed/)]));
  expect(quit).not.toHaveBeenCalled();
  // The failed attempt has already cleared the ready update, so quitting now tries no second
  // installation.
  await shell.quit();
  expect(readFileSync(image, 'utf8')).toBe('old');
});

test('hosts that share an image leave each other’s downloads alone, and either installs the update', async () => {
  // The parent process stands for another host, which is still downloading.
  const other = join(folder, `.Host.AppImage.update.${process.ppid}`);
  writeFileSync(other, 'half');
  const first = await setUp(feed(), plainReply(newImage));
  await first.update();
  // Only the feed is served, because the first host's staged file already has the release's hash.
  const second = await setUp(feed());
  await second.update();
  expect(readFileSync(other, 'utf8')).toBe('half');
  rmSync(other);
  // The first quit renames the staged file onto the image. The second finds it gone, but the image
  // now has the release's hash, which counts as installed and raises no error.
  for (const { shell, outcomes } of [first, second]) {
    await shell.quit();
    expect(outcomes).toEqual(['downloaded']);
    expectOnly(newImage);
  }
});
