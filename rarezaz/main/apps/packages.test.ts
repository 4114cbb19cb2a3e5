import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { sha256Hex } from '#infra/sha256.ts';
import { parsePackageBytes, parsePackageFile } from './packages.ts';

const SPEC = '{"meta":{"id":"notes"}}';
const listing = (files: Record<string, string>) =>
  Object.entries(files).map(([path, text]) => ({ path, sha256: sha256Hex(text) }));
const manifestWith = (changes: object = {}) =>
  JSON.stringify({
    format: 1,
    app: { id: 'notes', versionId: 'v1', name: 'Notes' },
    author: { userId: 'ada' },
    files: listing({ 'spec.json': SPEC }),
    ...changes,
  });

/** A valid package with these entries replaced; undefined removes one. */
function pack(changes: Record<string, string | undefined>): Uint8Array {
  const signature = '{"alg":"x","value":"y"}';
  const entries = { 'manifest.json': manifestWith(), 'signature.json': signature, 'spec.json': SPEC, ...changes };
  return zipSync(
    Object.fromEntries(
      Object.entries(entries).flatMap(([path, text]) => (text === undefined ? [] : [[path, strToU8(text)]])),
    ),
  );
}
const withManifest = (changes: object) => ({ 'manifest.json': manifestWith(changes) });

test('reads assets in manifest order, and hashes the manifest text as it is', async () => {
  const files = {
    'assets/logo.PNG': 'a',
    README: 'b',
    'assets/LICENSE': 'c',
    'assets/x.constructor': 'd',
    'spec.json': SPEC,
  };
  const staleListing = { path: 'assets/x.constructor', sha256: 'overridden by the later entry' };
  const manifest = ` ${manifestWith({ files: [staleListing, ...listing(files)], note: 'ü' })}\n`;
  const parsed = await parsePackageBytes(pack({ 'assets/': '', ...files, 'manifest.json': manifest }));
  expect(parsed.assets.map(({ name, mimeType, bytes }) => [name, mimeType, `${bytes}`])).toEqual([
    ['x.constructor', 'application/octet-stream', 'd'],
    ['logo.PNG', 'image/png', 'a'],
    ['LICENSE', 'application/octet-stream', 'c'],
  ]);
  expect(parsed).toMatchObject({ contentHash: sha256Hex(manifest), manifest: { note: 'ü' }, spec: JSON.parse(SPEC) });
});

test.each([
  ['invalid', 'package is missing manifest.json', { 'manifest.json': undefined, 'signature.json': undefined }],
  ['invalid', 'package is missing signature.json', { 'signature.json': undefined, 'manifest.json': '{' }],
  ['invalid', 'signature.json is malformed', { 'signature.json': '{"alg":"x","value":1}' }],
  ['invalid', 'manifest.format must be 1', withManifest({ format: '1' })],
  ['invalid', 'manifest.app is malformed', withManifest({ app: { id: 'notes', name: 'Notes' } })],
  ['invalid', 'manifest.author is required', withManifest({ author: { userId: '' } })],
  ['invalid', 'manifest.files is malformed', withManifest({ files: [null] })],
  ['invalid', 'manifest.files must cover spec.json', withManifest({ files: [] })],
  ['tampered', 'unlisted file in package: constructor', { 'spec.json': 'changed as well', constructor: '' }],
  [
    'tampered',
    'listed file missing from package: toString',
    withManifest({ files: listing({ 'spec.json': SPEC, toString: '' }) }),
  ],
  [
    'tampered',
    'hash mismatch: spec.json',
    withManifest({ files: [{ path: 'spec.json', sha256: sha256Hex(SPEC).toUpperCase() }] }),
  ],
  [
    'tampered',
    'spec.meta.id does not match manifest.app.id',
    withManifest({ app: { id: 'other', versionId: '', name: '' } }),
  ],
] as [string, string, Record<string, string | undefined>][])('%s: %s', async (reason, message, changes) => {
  await expect(parsePackageBytes(pack(changes))).rejects.toMatchObject({ name: 'PackageError', reason, message });
});

test('refuses JSON that would fill the heap, without parsing it', async () => {
  const huge = `[${'{},'.repeat(6_000_000)}`;
  const hugeSpec = { 'spec.json': huge, ...withManifest({ files: listing({ 'spec.json': huge }) }) };
  for (const changes of [{ 'signature.json': huge }, hugeSpec]) {
    await expect(parsePackageBytes(pack(changes))).rejects.toThrow('package is too large');
  }
});

test('refuses a path that leads to a device', async () => {
  await expect(parsePackageFile('/dev/zero')).rejects.toThrow('not a .kivoapp zip archive');
});
