// Builds two real images, runs the older one, and lets it update itself to the newer one.
import { execFile, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { runnerFlags } from '#rarezaz/runner/runner-program.ts';
import type { HostChannel, HostReply, HostRequest } from '#rarezaz/shared/api.ts';
import { FEED_FILE, type Release, sha512OfFile, writeFeed } from '#rarezaz/shell/updates/release-feed.ts';
import { cidFont, pdf } from '#test/documents/pdf.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { appSpec } from '#test/support/data/platform-data.ts';
import { appImageEnvironment, packageInto } from '#test/support/host/app-image.ts';
import { commandLinesWith } from '#test/support/host/browser-processes.ts';
import { RunningHost } from '#test/support/host/running-host.ts';

/**
 * Signs both builds, and the feeds that must fail for some reason other than their signature.
 */
const { privateKey } = generateKeyPairSync('ed25519');
const folder = mkdtempSync(join(tmpdir(), 'kivo-image-'));
/**
 * The space makes a path that isn't quoted fall apart, for example in the launcher that is checked
 * below.
 */
const applications = join(folder, 'My Applications');
const installed = join(applications, 'Kivo.AppImage');
/**
 * Lies below the folder that the image gets as its HOME, so the real cache of the machine stays
 * untouched.
 */
const nodeCache = join(folder, '.cache/kivo-rarezaz');
const cachedNodes = () => readdirSync(nodeCache).map(name => join(nodeCache, name));

/** What the release server answers for the feed, and for any other path. */
let served = { feed: '', image: Buffer.of() };
/**
 * Reads `served` at each request, so a test can switch to another release while the server runs.
 */
const server = createServer(({ url }, response) => response.end(url?.endsWith(FEED_FILE) ? served.feed : served.image));

let service: CloudService;
let older: string;
let newer: string;
let env: NodeJS.ProcessEnv;

beforeAll(async () => {
  service = await CloudService.start();
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // builds need it for their feed address.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const settings = [
    ...['--cloud-url', service.url, '--download-page', 'https://kivo.test/get', '--analytics-app-id', 'analytics-app'],
    ...['--feed-url', `http://127.0.0.1:${(server.address() as AddressInfo).port}`, '--compression', '1'],
  ];
  const secret = { KIVO_UPDATE_PRIVATE_KEY: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString() };
  // The two images have the same settings and key and differ in their version, so 7.0.0 can accept
  // 7.1.0 as its update.
  const build = (version: string) => packageInto(join(folder, version), [...settings, '--version', version], secret);
  [older, newer] = await Promise.all([build('7.0.0'), build('7.1.0')]);
  mkdirSync(applications);
  // The update replaces the installed file, so it works on a copy and `older` remains for
  // comparison.
  copyFileSync(older, installed);
  mkdirSync(nodeCache, { recursive: true, mode: 0o700 });
  writeFileSync(join(nodeCache, 'node-v1.0.0'), '');
  // Later entries win over earlier ones. An undefined cloud address is left out of the
  // environment, so the host has to use the one from its build. Telemetry is pointed at this
  // machine.
  env = {
    ...(await appImageEnvironment(installed)),
    // The image mounts or extracts itself into TMPDIR, so all its processes have the folder in their command line.
    ...{ TMPDIR: folder, HOME: folder, XDG_DATA_HOME: '', XDG_CONFIG_HOME: '', XDG_CACHE_HOME: '' },
    no_proxy: '127.0.0.1',
    KIVO_CLOUD_URL: undefined,
    KIVO_RAREZAZ_TELEMETRY_URL: 'http://127.0.0.1:9/',
  };
});

afterAll(async () => {
  // Closing only stops new connections, so the open ones are ended as well.
  server.close().closeAllConnections();
  await service.close();
  // A mount ends just after its last process.
  await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }));
});

test('the image passes the smoke check', async () => {
  // The test's settings come last, so they override what the machine's environment contains.
  const smoke = { ...process.env, ...env, KIVO_RAREZAZ_SMOKE: '1' };
  // Rejects if the image exits with an error code, so that is tested along with the output.
  const { stdout } = await promisify(execFile)(installed, { env: smoke, cwd: folder });
  // Compares the whole list, so a failed check and a missing one are both noticed. The number has
  // to change together with the checks of the smoke run.
  expect(stdout.match(/^(PASS|FAIL)/gm)).toEqual(Array(10).fill('PASS'));
});

test('the image holds the licences of Node and of bundled and copied packages', async () => {
  // An undefined value drops the variable, which would tell the image to extract itself and run.
  const options = { cwd: folder, env: { ...process.env, APPIMAGE_EXTRACT_AND_RUN: undefined } };
  // Extracts the one named file, into `squashfs-root` below the working directory.
  await promisify(execFile)(installed, ['--appimage-extract', 'THIRD-PARTY-NOTICES.txt'], options);
  const notices = readFileSync(join(folder, 'squashfs-root/THIRD-PARTY-NOTICES.txt'), 'utf8');
  expect(notices).toContain('Copyright Node.js contributors');
  // Looks for the full licence text from `node_modules`, so mentioning the package's name isn't
  // enough.
  for (const name of ['react', 'zod', 'sharp'])
    expect(notices).toContain(
      readFileSync(join(import.meta.dirname, '../../node_modules', name, 'LICENSE'), 'utf8').trim(),
    );
});

// The update comes last, because it replaces the image.
describe('a host that runs from the image', { shuffle: false }, () => {
  const appId = 'notes';
  let host: RunningHost;
  let launchpad: Page;

  // Calls the host from inside the launchpad page, so it works only while that page is alive.
  // After the host restarts, `findLaunchpad` has to run before the next call.
  const call = <Channel extends HostChannel>(channel: Channel, request?: HostRequest<Channel>) =>
    launchpad.evaluate(
      ([channel, request]) => window.kivoRarezaz?.invoke(channel as string, request),
      [channel, request as unknown],
    ) as Promise<HostReply<Channel>>;
  // A reply carries its result either as a plain value or as encoded JSON, and callers get the
  // value in both cases.
  const run = async (operation: string, params: Record<string, unknown> = {}) => {
    const { result, resultJson } = await call('runtime.runOperation', { appId, operation, params });
    return resultJson ? JSON.parse(new TextDecoder().decode(resultJson)) : result;
  };

  /** Serves a release and lets the host check for it. Retried, since it may join the host's scheduled check. */
  function offer(feed: string, image: Buffer<ArrayBuffer>, outcome: RegExp): Promise<void> {
    // Set before the check, so that the host meets the new feed and image when it asks.
    served = { feed, image };
    return vi.waitFor(async () => {
      await call('updater.check');
      // A check can leave a download running, and the outcome can be read only after it has ended.
      await expect.poll(() => call('updater.state')).not.toMatchObject({ phase: 'downloading' });
      // Matches the whole state as JSON, so a pattern can name a phase, such as "ready" with its
      // quotes, or a word from an error message.
      expect(JSON.stringify(await call('updater.state'))).toMatch(outcome);
    });
  }

  async function findLaunchpad(): Promise<void> {
    // The pattern accepts the bare root path only, which tells the launchpad from windows with a
    // longer path.
    launchpad = await host.window(/^\/$/);
    await launchpad.getByRole('main').waitFor();
  }

  beforeAll(async () => {
    host = new RunningHost(env);
    // The bad releases below make the updater log failures, which are part of the test.
    host.expectedErrors.push(/^\[updater\] failed/);
    await host.startWith(env => spawn(installed, { env, cwd: folder, stdio: ['ignore', 'ignore', 'pipe'] }));
    await findLaunchpad();

    // Touches several globals at once, so a single missing one makes the operation fail. A SHA-256
    // digest has 32 bytes, hence the result `{ bytes: 32 }` that the tests expect.
    const body = `async () => {
      const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(new URL('https://a/b').pathname));
      return structuredClone({ bytes: digest.byteLength });
    }`;
    const spec = appSpec({
      meta: { id: appId, name: 'Notes', target: 'rarezaz' },
      operations: { probe: { description: 'Uses the sandbox’s globals', body } },
    });
    const canvas = { width: 300, height: 300, channels: 3, background: 'red' } as const;
    // A real PNG, because making a thumbnail requires an image that can be decoded.
    const photo = { bytes: await sharp({ create: canvas }).png().toBuffer(), mimeType: 'image/png' };
    service.addApp(spec, { isPublished: true, assets: new Map([['photo.png', photo]]) });
    // The host needs the token before the next line, which fetches the app from the cloud service.
    await call('cloud.setToken', { token: service.issueToken() });
    expect(await call('apps.installFromCloud', { appId, version: 'published' })).toMatchObject({ ok: true });
  });

  afterAll(async () => {
    // The spawned process may be neither the host (without FUSE) nor alive (after the restart).
    host.expectedErrors.push(/The browser that draws the windows has ended/);
    host.killBrowser();
    // Waits until no process has the folder in its command line, since a running one could still
    // use the files that are removed next.
    await vi.waitFor(() => expect(commandLinesWith(`${folder}/`)).toEqual([]));
    await host.remove();
  });

  test('has the settings of its build', async () => {
    // None of these values comes from the environment, where the cloud address was left out, so
    // they show what was built into the image.
    const info = { hostVersion: '7.0.0', cloud: { baseUrl: service.url }, downloadPageUrl: 'https://kivo.test/get' };
    expect(await call('host.info')).toMatchObject(info);
    // Reads the first signal from the queue file in the host's data folder, so no telemetry server
    // is needed.
    const [signal] = JSON.parse(readFileSync(join(host.dataDir, 'telemetry-queue.json'), 'utf8')).signals;
    expect([signal.type, signal.appID, signal.isTestMode]).toEqual(['Host.firstLaunch', 'analytics-app', undefined]);
  });

  // Both fail silently when their files are missing.
  test('reads a Japanese PDF and makes thumbnails', async () => {
    // Names a predefined PDF encoding for Japanese. The document refers to it by name, so the
    // reader has to bring the character map, which here must come from the image.
    const document = pdf('BT /F 9 Tf <93fa967b8cea> Tj ET', cidFont('HeiseiMin-W3', '90ms-RKSJ-H', 'Japan1'));
    const upload = { appId, name: 'a.pdf', mimeType: null, bytes: new TextEncoder().encode(document) };
    const { id: fileId } = await call('runtime.uploadFile', upload);
    expect(await run('platform.file.extractText', { fileId })).toMatchObject({ text: '日本語' });

    // Opened for reading only, since the host is using the same database, and closed at the end of
    // the test by `using`.
    using database = new DatabaseSync(join(host.dataDir, 'data.db'), { readOnly: true });
    // The photo arrived with the app's installation, so its thumbnail should have been made by
    // then.
    const asset = database.prepare("SELECT thumb_path FROM files WHERE name = 'photo.png'").get();
    expect(asset?.thumb_path).toEqual(expect.any(String));
  });

  test('runs operations with all the runner’s restrictions', async () => {
    expect(await run('probe')).toEqual({ bytes: 32 });
    // The probe has just run, so its runner can be found. The first entry of its command line is
    // the executable and the last is the runner's program, which leaves the flags between them.
    const [, ...args] = commandLinesWith(folder).find(line => line.at(-1)?.includes('/op-runner-')) ?? [];
    const program = args.pop();
    // The read permission contains the path of the program, which differs in the image. It is
    // taken out here and added below with the path that was found.
    const restrictions = runnerFlags().filter(flag => !flag.startsWith('--allow-fs-read'));
    // Sorted on both sides, because the order of the flags doesn't matter. An extra flag fails the
    // test just as a missing one does.
    expect(args.toSorted()).toEqual([...restrictions, `--allow-fs-read=${program}`].toSorted());
  });

  test('caches its Node in place of an older one', async () => {
    // A list of exactly one entry also proves that the older file from the setup is gone. The
    // version is that of the Node running this test, so the image has to be built with the same
    // one.
    await expect.poll(cachedNodes).toEqual([expect.stringMatching(`/node-${process.version}-\\w+$`)]);
  });

  test('refuses bad releases, then updates itself, keeps its data and runs from the cached Node', async () => {
    // Stored before the update, so that the new version can be asked for it afterwards.
    await run('platform.db.insert', { collection: 'notes', rows: [{ title: 'kept' }] });
    const { path: launcher } = await call('apps.createLauncher', { appId });
    const feed = readFileSync(join(newer, '..', FEED_FILE), 'utf8');
    const image = readFileSync(newer);
    const release: Release = JSON.parse(feed);
    // Stands for a download that stops after the first million bytes.
    const start = image.subarray(0, 1_000_000);
    // Each release has one defect. The first is short with a matching size, so only the checksum
    // can reveal it. The second is signed with a foreign key. The third has a genuine feed but a
    // short image. The fourth is fine but older than 7.0.0, so the host stays idle.
    const badReleases = [
      [writeFeed({ ...release, size: start.length }, privateKey), start, /checksum/],
      [writeFeed(release, generateKeyPairSync('ed25519').privateKey), image, /signature/],
      [feed, start, /incomplete/],
      [writeFeed({ ...release, version: '6.9.0' }, privateKey), image, /"idle"/],
    ] as const;
    for (const [feed, image, outcome] of badReleases) {
      // A refused release must leave no partial download beside the installed image.
      await offer(feed, image, outcome);
      // The scheduled check may have started the same download again.
      await expect.poll(() => readdirSync(applications)).toEqual([basename(installed)]);
    }
    // After all the refusals, the installed image still has the content of the older build.
    expect(await sha512OfFile(installed)).toBe(await sha512OfFile(older));

    await offer(feed, image, /"ready"/);
    await call('updater.openWindow');
    const panel = await host.updateWindow();
    const restart = panel.getByRole('button', { name: 'Restart Now' });
    await restart.waitFor();
    // Not `click()`, which fails if the window closes before it returns.
    await host.followStart(() => restart.evaluate((button: HTMLElement) => void setTimeout(() => button.click())));
    // The earlier launchpad page ended with the old host, and the calls below need the new one.
    await findLaunchpad();

    expect(await call('host.info')).toMatchObject({ hostVersion: '7.1.0' });
    expect(await run('platform.db.query', { collection: 'notes' })).toMatchObject([{ title: 'kept' }]);
    // The server still offers 7.1.0, which is now the running version, so there is nothing to
    // download.
    expect(await call('updater.check')).toEqual({ phase: 'idle', checkedAt: expect.any(String) });
    expect(readdirSync(applications)).toEqual([basename(installed)]);
    // The launcher was made before the update and still works because the new image took over the
    // same path.
    expect(readFileSync(launcher, 'utf8')).toContain(`"${installed}"`);

    // It can start a runner after its Node is deleted.
    const [cachedNode = ''] = cachedNodes();
    // One process runs from the cached Node, and deleting the file doesn't stop it.
    expect(commandLinesWith(cachedNode)).toHaveLength(1);
    rmSync(cachedNode);
    // With no runner alive, the probe below can't reuse one and has to start it without the cached
    // file.
    expect(commandLinesWith(folder).filter(line => line.at(-1)?.includes('/op-runner-'))).toEqual([]);
    expect(await run('probe')).toEqual({ bytes: 32 });
  });
});
