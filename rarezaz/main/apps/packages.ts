// Reads `.kivoapp` packages and checks their integrity. Signatures and revocation are checked by the service, and
// compatibility by the app store.
import { readFile, stat } from 'node:fs/promises';
import { fieldAt, isPlainRecord } from '#base/records.ts';
import { hasTooManyValues } from '#infra/json-size.ts';
import { sha256Hex } from '#infra/sha256.ts';
import { ZipLimitError, type ZipLimits, ZipReader } from '#infra/zip-reader.ts';
import { MAX_ASSET_BYTES } from '#modules/apps/assets/quotas.ts';
import { isValidAssetName } from '#modules/apps/assets/service.ts';
import type { AppAuthor } from '#rarezaz/shared/installed-app.ts';
import { MAX_PACKAGE_BYTES } from '../cloud/endpoints.ts';

export interface PackageManifest {
  readonly format: 1;
  readonly app: {
    readonly id: string;
    readonly versionId: string;
    readonly name: string;
    /** Not validated. */
    readonly permissions?: unknown;
  };
  readonly author: AppAuthor;
  readonly files: readonly { readonly path: string; readonly sha256: string }[];
}

export interface PackageAsset {
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string;
}

export interface ParsedPackage {
  /** Includes keys that the reader ignores. */
  readonly manifest: PackageManifest;
  /** The manifest's text exactly as read. */
  readonly manifestBytes: string;
  readonly signature: { readonly alg: string; readonly value: string };
  /** Not validated yet. */
  readonly spec: unknown;
  /** In manifest order. */
  readonly assets: readonly PackageAsset[];
  /** SHA-256 of `manifestBytes`, which is what the service signs. */
  readonly contentHash: string;
}

/** "invalid": not a well-formed package. "tampered": the content doesn't match the manifest. */
export class PackageError extends Error {
  override readonly name = 'PackageError';
  readonly reason: 'invalid' | 'tampered';

  constructor(reason: PackageError['reason'], message: string) {
    super(message);
    this.reason = reason;
  }
}

const LIMITS: ZipLimits = { maxBytes: MAX_PACKAGE_BYTES, maxEntries: 10_000 };
const MAX_JSON_BYTES = 16 * 1024 * 1024;

const MANIFEST = 'manifest.json';
const SIGNATURE = 'signature.json';
const SPEC = 'spec.json';
const ASSETS = 'assets/';

const MIME_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['mp3', 'audio/mpeg'],
  ['mp4', 'video/mp4'],
  ['webm', 'video/webm'],
  ['pdf', 'application/pdf'],
  ['json', 'application/json'],
  ['txt', 'text/plain'],
  ['csv', 'text/csv'],
  ['md', 'text/markdown'],
]);

export const mimeTypeOf = (name: string): string =>
  MIME_BY_EXT.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? 'application/octet-stream';

const invalid = (message: string) => new PackageError('invalid', message);
const tampered = (message: string) => new PackageError('tampered', message);
const tooLarge = () => invalid('package is too large');
const notAnArchive = () => invalid('not a .kivoapp zip archive');

export async function parsePackageFile(path: string): Promise<ParsedPackage> {
  const stats = await stat(path).catch(() => {
    throw invalid(`no file can be read at ${path}`);
  });
  // A device or a pipe has no size, and reading it may never end.
  if (!stats.isFile()) throw notAnArchive();
  if (stats.size > LIMITS.maxBytes) throw tooLarge();
  return parsePackageBytes(await readFile(path));
}

/** Rejects with a `PackageError`, or with a `SyntaxError` for an entry that should be JSON and is not. */
export async function parsePackageBytes(bytes: Uint8Array): Promise<ParsedPackage> {
  const zip = await mapZipErrors(() => new ZipReader(bytes, LIMITS));
  const readText = async (name: string) => {
    const content = await mapZipErrors(() => zip.read(name));
    if (!content) throw invalid(`package is missing ${name}`);
    return jsonText(content);
  };
  const manifestBytes = await readText(MANIFEST);
  const signature: unknown = JSON.parse(await readText(SIGNATURE));
  if (!hasStringFields(signature, 'alg', 'value')) throw invalid('signature.json is malformed');
  const manifest = checkManifest(JSON.parse(manifestBytes));

  const { spec, assets } = await readListedFiles(zip, manifest);
  if (fieldAt(spec, 'meta', 'id') !== manifest.app.id) throw tampered('spec.meta.id does not match manifest.app.id');
  // The asset store would reject these too, but only after part of the app had been written.
  for (const { name, bytes } of assets) {
    if (!isValidAssetName(name)) throw invalid(`invalid asset name: ${name}`);
    if (bytes.byteLength > MAX_ASSET_BYTES) throw invalid(`asset is too large: ${name}`);
  }
  return { manifest, manifestBytes, signature, spec, assets, contentHash: sha256Hex(manifestBytes) };
}

function checkManifest(value: unknown): PackageManifest {
  if (fieldAt(value, 'format') !== 1) throw invalid('manifest.format must be 1');
  if (!hasStringFields(fieldAt(value, 'app'), 'id', 'versionId', 'name')) throw invalid('manifest.app is malformed');
  const author = fieldAt(value, 'author');
  if (!hasStringFields(author, 'userId') || author.userId === '') throw invalid('manifest.author is required');
  const files = fieldAt(value, 'files');
  if (!Array.isArray(files) || !files.every(file => hasStringFields(file, 'path', 'sha256'))) {
    throw invalid('manifest.files is malformed');
  }
  if (!files.some(({ path }) => path === SPEC)) throw invalid('manifest.files must cover spec.json');
  return value as PackageManifest;
}

async function readListedFiles(zip: ZipReader, { files }: PackageManifest) {
  const hashes = new Map(files.map(file => [file.path, file.sha256]));
  for (const path of zip.names) {
    if (path !== MANIFEST && path !== SIGNATURE && !hashes.has(path))
      throw tampered(`unlisted file in package: ${path}`);
  }
  let spec: unknown;
  const assets: PackageAsset[] = [];
  for (const [path, hash] of hashes) {
    const bytes = await mapZipErrors(() => zip.read(path));
    if (!bytes) throw tampered(`listed file missing from package: ${path}`);
    if (sha256Hex(bytes) !== hash) throw tampered(`hash mismatch: ${path}`);
    if (path === SPEC) spec = JSON.parse(jsonText(bytes));
    else if (path.startsWith(ASSETS)) {
      const name = path.slice(ASSETS.length);
      assets.push({ name, bytes, mimeType: mimeTypeOf(name) });
    }
  }
  return { spec, assets };
}

function jsonText(bytes: Buffer): string {
  if (bytes.byteLength > MAX_JSON_BYTES) throw tooLarge();
  const text = bytes.toString();
  if (hasTooManyValues(text)) throw tooLarge();
  return text;
}

/** Maps the ZIP reader's errors to `PackageError`s. */
async function mapZipErrors<T>(step: () => T | Promise<T>): Promise<T> {
  try {
    return await step();
  } catch (error) {
    throw error instanceof ZipLimitError ? tooLarge() : notAnArchive();
  }
}

const hasStringFields = <Key extends string>(value: unknown, ...keys: Key[]): value is Record<Key, string> =>
  isPlainRecord(value) && keys.every(key => typeof value[key] === 'string');
