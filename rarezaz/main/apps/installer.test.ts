import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { strToU8, unzipSync, zipSync } from 'fflate';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { refuse } from '#demo-service/http.ts';
import { type PackageContent, PackageSigner } from '#demo-service/package-signer.ts';
import type { ServiceApp } from '#demo-service/service-state.ts';
import { getActiveAssetByName, readAssetBytes } from '#modules/apps/assets/service.ts';
import { dropConnection } from '#test/fakes/cloud-service.ts';
import { type InstallFixture, notesSpec, openInstallFixture } from '#test/support/host/install-fixture.ts';
import { zipBomb } from '#test/support/zip-bomb.ts';
import { installFromCloud, installFromLink, installPackage } from './installer.ts';

const MIB = 1024 * 1024;
/** The buttons of the question before an install. */
const [CANCEL, AGREE] = [0, 1];
const VERIFY = '/api/rarezaz/verify';
const DOWNLOAD = '/api/rarezaz/apps/notes/package';

let device: InstallFixture;
let app: ServiceApp;
let packagePath: string;
beforeEach(async () => {
  device = await openInstallFixture();
  const rarezaz = { permissions: { fs: { read: ['documents'] }, clipboard: true, shell: false } };
  app = device.service.addApp(notesSpec({ meta: { id: 'notes', name: 'Notes', target: 'rarezaz', rarezaz } }));
  setAsset('logo.svg', 'first');
  packagePath = join(device.data.folder, 'notes.kivoapp');
  device.shell.answers.messageBox = AGREE;
});
afterEach(() => device.close());

const setAsset = (name: string, text: string) =>
  app.assets.set(name, { bytes: Buffer.from(text), mimeType: 'image/svg+xml' });

async function localAsset(name: string): Promise<string | undefined> {
  const asset = await getActiveAssetByName('notes', 'app-asset', name);
  const content = asset && (await readAssetBytes(asset.id));
  return content ? Buffer.from(content.bytes).toString() : undefined;
}

const pack = (changes: Partial<PackageContent> = {}, signer = device.service.signer) =>
  signer.pack({ spec: app.spec, versionId: 'v1', author: { userId: app.ownerId }, assets: app.assets, ...changes });
const repack = (entries: Record<string, Uint8Array>) => zipSync({ ...unzipSync(pack()), ...entries });
const withAsset = (name: string, size = 1) =>
  pack({ assets: new Map([...app.assets, [name, { bytes: new Uint8Array(size), mimeType: '' }]]) });

const packNodes = (count: number) =>
  pack({ spec: notesSpec({ pages: { main: { type: 'Page', children: new Array(count).fill({}) } } }) });

const manyFiles = () =>
  Object.fromEntries(Array.from({ length: 10_000 }, (_, index) => [`f${index}`, new Uint8Array()]));

function whenVerifyAnswers(answer: Parameters<InstallFixture['service']['answerWith']>[1]): Uint8Array {
  device.service.answerWith(VERIFY, answer);
  return pack();
}

describe('a package file', () => {
  test.each<[string, () => Uint8Array, string, string]>([
    ['is cut short', () => pack().slice(0, -30), 'invalid', 'not a .kivoapp zip archive'],
    ['is empty', () => new Uint8Array(), 'invalid', 'not a .kivoapp zip archive'],
    [
      'has a changed file',
      () => repack({ 'assets/logo.svg': strToU8('evil') }),
      'invalid',
      'hash mismatch: assets/logo.svg',
    ],
    ['has an unlisted file', () => repack({ 'run.sh': strToU8('') }), 'invalid', 'unlisted file in package: run.sh'],
    ['has ../ in a name', () => withAsset('../../x'), 'invalid', 'invalid asset name: ../../x'],
    ['has an oversized asset', () => withAsset('film.mp4', 50 * MIB + 1), 'invalid', 'asset is too large: film.mp4'],
    ['is a bomb', () => zipBomb('assets/logo.svg', unzipSync(pack())), 'invalid', 'package is too large'],
    ['has millions of nodes', () => packNodes(4_600_000), 'invalid', 'package is too large'],
    [
      'has a huge document',
      () => packNodes(300_000),
      'invalid',
      expect.stringMatching(/^This app is too large to be installed/),
    ],
    ['has too many entries', () => repack(manyFiles()), 'invalid', 'package is too large'],
    [
      'has a foreign signature',
      () => pack({}, new PackageSigner()),
      'unverified',
      'Package signature could not be verified (bad_signature).',
    ],
    [
      'is rejected without a reason',
      () => whenVerifyAnswers(() => ({ ok: false })),
      'unverified',
      'Package signature could not be verified (unknown).',
    ],
    [
      'is revoked',
      () => {
        app.isRevoked = true;
        return pack();
      },
      'revoked',
      'This app package has been revoked by its author or the platform.',
    ],
    [
      'arrives offline',
      () => whenVerifyAnswers(dropConnection),
      'offline',
      'Installing needs an internet connection so the package can be verified.',
    ],
  ])('that %s is refused, and nothing is written', async (_, build, reason, message) => {
    writeFileSync(packagePath, build());
    const before = device.footprint();
    expect(await installPackage(device, packagePath)).toEqual({ ok: false, reason, message });
    expect(device.footprint()).toEqual(before);
  });

  test('that can’t be read is refused in the user’s language', async () => {
    writeFileSync(packagePath, 'no archive');
    expect(await installPackage({ ...device, locale: 'ja' }, packagePath)).toMatchObject({
      message: 'このアプリパッケージを読み取れません（not a .kivoapp zip archive）。',
    });
  });

  test('is installed with what the service and the manifest say, and replaces its assets', async () => {
    writeFileSync(packagePath, pack());
    expect(await installPackage(device, packagePath)).toMatchObject({
      app: {
        source: 'own',
        provenance: 'own',
        verified: true,
        versionId: 'v1',
        author: { username: 'demo' },
        permissions: ['fs.read:documents', 'clipboard'],
      },
    });

    setAsset('logo.svg', 'second');
    writeFileSync(
      packagePath,
      whenVerifyAnswers(() => ({ ok: true })),
    );
    const result = await installPackage(device, packagePath);
    expect(result).toMatchObject({ app: { source: 'package', provenance: 'unreviewed' } });
    expect(result.ok && result.app.author).toEqual({ userId: app.ownerId });
    expect(await localAsset('logo.svg')).toBe('second');
  });

  test('of another author never replaces an installed app, whichever way it comes', async () => {
    writeFileSync(packagePath, pack());
    await installPackage(device, packagePath);
    const foreign = pack({ versionId: 'v2', author: { userId: 'stranger' } });
    writeFileSync(packagePath, foreign);
    device.service.answerWith(DOWNLOAD, () => new Response(foreign));

    const before = device.footprint();
    const refusal = { ok: false, reason: 'error', message: expect.stringContaining('another author') };
    expect(await installPackage(device, packagePath)).toEqual(refusal);
    expect(await installFromLink(device, 'notes')).toEqual(refusal);
    expect(await installFromCloud(device, 'notes', 'latest')).toEqual(refusal);
    expect(device.footprint()).toEqual(before);
  });

  test('is chosen in a dialog, which the user can cancel', async () => {
    writeFileSync(packagePath, pack());
    vi.spyOn(device.shell, 'showOpenDialog').mockResolvedValueOnce([]).mockResolvedValueOnce([packagePath]);
    expect(await installPackage(device)).toEqual({ ok: false, reason: 'cancelled', message: 'cancelled' });
    expect(await installPackage(device)).toMatchObject({ ok: true });
  });
});

describe('the question before an install', () => {
  const offer = (changes: Partial<PackageContent> & { readonly rarezaz?: object }) => {
    const { rarezaz, ...content } = changes;
    const spec = notesSpec({ meta: { id: 'notes', name: 'Notes', target: 'rarezaz', rarezaz } });
    const bytes = pack({ spec, author: { userId: 'stranger' }, ...content });
    writeFileSync(packagePath, bytes);
    device.service.answerWith(DOWNLOAD, () => new Response(bytes));
  };

  const ways = {
    file: () => installPackage(device, packagePath),
    link: () => installFromLink(device, 'notes'),
    launchpad: () => installFromCloud(device, 'notes', 'latest'),
  };

  test.each<[keyof typeof ways, string, boolean]>([
    ['file', 'stranger', true],
    ['link', 'stranger', true],
    ['launchpad', 'stranger', true],
    ['file', 'own', true],
    ['link', 'own', true],
    ['launchpad', 'own', false],
  ])('from a %s by %s: is asked: %s', async (way, author, isAsked) => {
    offer({ author: { userId: author === 'own' ? app.ownerId : author } });
    device.shell.answers.messageBox = CANCEL;
    const before = device.footprint();
    const result = await ways[way]();
    expect(device.shell.dialogs).toHaveLength(isAsked ? 1 : 0);
    if (isAsked) expect(result).toEqual({ ok: false, reason: 'cancelled', message: 'cancelled' });
    else expect(result).toMatchObject({ ok: true });
    expect(isDeepStrictEqual(device.footprint(), before)).toBe(isAsked);
  });

  test('is not asked before the package is known to be good', async () => {
    const { spec } = app;
    writeFileSync(packagePath, pack({ spec: { ...spec, version: '99.0' } as typeof spec }));
    expect(await installPackage(device, packagePath)).toMatchObject({ reason: 'incompatible' });
    expect(device.shell.dialogs).toEqual([]);
  });

  test.each(Object.entries(ways))(
    'from a %s, is asked for an update only if that could do more',
    async (_, install) => {
      const asked = async (read: readonly string[], others: object = {}) => {
        const { length } = device.shell.dialogs;
        offer({ rarezaz: { permissions: { fs: { read }, ...others } } });
        expect(await install()).toMatchObject({ ok: true });
        return device.shell.dialogs.length > length;
      };
      expect(await asked(['home'])).toBe(true);
      expect(await asked(['home'])).toBe(false);
      expect(await asked(['documents'])).toBe(false);
      expect(await asked(['documents', 'picked'], { clipboard: true })).toBe(true);
      expect(device.shell.dialogs.at(-1)).toMatchObject({
        message: expect.stringContaining('Update'),
        detail: expect.stringMatching(/also:\n• Read files that you choose\n• Read and replace what you have copied$/),
      });
      expect(await asked(['home'])).toBe(true);
    },
  );

  test('says that the app takes over the data of one whose author is not known', async () => {
    await device.apps.installSpec({
      spec: { ...app.spec, meta: { ...app.spec.meta, name: 'Diary' } },
      source: 'local',
    });
    offer({});
    expect(await installFromLink(device, 'notes')).toMatchObject({ ok: true });
    offer({ versionId: 'v2' });
    expect(await installFromLink(device, 'notes')).toMatchObject({ ok: true });
    expect(device.shell.dialogs).toMatchObject([
      { detail: expect.stringMatching(/\nIt replaces "\u2068Diary\u2069"/) },
    ]);
  });

  test('is asked once for a package that is opened twice', async () => {
    offer({});
    const results = await Promise.all([installPackage(device, packagePath), installPackage(device, packagePath)]);
    expect(results).toMatchObject([{ ok: true }, { ok: true }]);
    expect(device.shell.dialogs).toHaveLength(1);
  });

  test('does not hold up other installs, nor let the package replace one of them', async () => {
    const answer = Promise.withResolvers<number>();
    const ask = vi.spyOn(device.shell, 'showMessageBox').mockReturnValueOnce(answer.promise);
    offer({});
    const opened = installPackage(device, packagePath);
    await vi.waitFor(() => expect(ask).toHaveBeenCalled());
    expect(await installFromCloud(device, 'notes', 'draft')).toMatchObject({ ok: true });
    answer.resolve(AGREE);
    expect(await opened).toMatchObject({ reason: 'error', message: expect.stringContaining('another author') });
  });
});

describe('an install from the service', () => {
  test.each<[string, () => unknown, string, string]>([
    ['latest', () => {}, 'error', 'This app has no published version yet — install the draft instead.'],
    [
      'latest',
      () => device.service.answerWith(DOWNLOAD, () => refuse(503, 'No key', 'not_configured')),
      'error',
      'Package downloads are not enabled on this Kivo deployment.',
    ],
    [
      'latest',
      () => device.service.answerWith(DOWNLOAD, () => new Response(repack({ 'spec.json': strToU8('{}') }))),
      'invalid',
      'tampered: hash mismatch: spec.json',
    ],
    ['latest', () => device.service.apps.clear(), 'error', 'App not found'],
    ['draft', () => device.cloud.logout(), 'error', 'Sign in to Kivo to install your own apps.'],
  ])('of %s fails (case %#), and nothing is written', async (version, arrange, reason, message) => {
    arrange();
    const before = device.footprint();
    expect(await installFromCloud(device, 'notes', version)).toEqual({ ok: false, reason, message });
    expect(device.footprint()).toEqual(before);
  });

  test('of a draft is unverified, adds only missing assets, and survives a failed copy', async () => {
    const profileUrl = `${device.service.url}/u/demo`;
    expect(await installFromCloud(device, 'notes', 'draft')).toMatchObject({
      app: { source: 'own', provenance: 'own', verified: false, permissions: [], author: { profileUrl } },
    });

    // The draft has no manifest, and its document grants them all the same.
    expect(await device.apps.list()).toMatchObject([{ abilities: ['read.documents', 'clipboard', 'internet'] }]);

    for (const name of ['logo.svg', 'gone.svg', 'new.svg', 'broken.svg']) setAsset(name, 'second');
    device.service.answerWith('/api/apps/notes/asset/gone.svg', () => refuse(404, 'Gone'));
    device.service.answerWith('/api/apps/notes/asset/broken.svg', () => refuse(500, 'Broken'));
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(await installFromCloud(device, 'notes', 'draft')).toMatchObject({ ok: true });
    expect(await Promise.all([...app.assets.keys()].map(localAsset))).toEqual([
      'first',
      undefined,
      'second',
      undefined,
    ]);
    expect(warn).toHaveBeenCalledWith('[install] asset sync failed:', 'asset broken.svg: HTTP 500');
  });

  test('of a draft is judged by the requirements that the service reports', async () => {
    const draft = await device.cloud.ownAppSpec('notes');
    const requires = { ...draft.requires, components: { Hologram: 1 } };
    device.service.answerWith('/api/rarezaz/apps/notes/spec', () => ({ ...draft, requires }));
    expect(await installFromCloud(device, 'notes', 'draft')).toMatchObject({ ok: false, reason: 'incompatible' });
  });
});
