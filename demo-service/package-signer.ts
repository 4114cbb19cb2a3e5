/*
 * Packs an app's spec and assets into a zip with a manifest and an Ed25519 signature, and checks
 * such signatures with the same key. The manifest lists the SHA-256 of each packed file and the
 * signature covers the manifest's own hash, so one signature vouches for all the content. A key
 * loaded from disk keeps earlier signatures verifiable after a restart.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign, verify } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { strToU8, zipSync } from 'fflate';
import { pickAppName } from '#i18n/localized.ts';
import { sha256Hex } from '#infra/sha256.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';

export interface PackageContent {
  readonly spec: { readonly meta: AppMeta };
  readonly versionId: string;
  readonly author: { readonly userId: string };
  readonly assets: ReadonlyMap<string, { readonly bytes: Uint8Array }>;
}

const generateKey = (): KeyObject => generateKeyPairSync('ed25519').privateKey;

/** Reads the signing key from a PEM file, creating it on first use. */
export async function loadSigningKey(path: string): Promise<KeyObject> {
  try {
    return createPrivateKey(await readFile(path));
  } catch (error) {
    // A missing file is the normal first run and stays silent. Other failures warn, because
    // signatures made with the old key will not verify with its replacement.
    const { code } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT') console.warn(`[demo] replacing the unreadable signing key ${path} (${code})`);
  }
  const key = generateKey();
  await writeFile(path, key.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600, flush: true });
  return key;
}

/** Builds signed packages and verifies their signatures. */
export class PackageSigner {
  readonly #key: KeyObject;

  /**
   * Without a key argument, signatures verify only as long as this instance's key is kept.
   */
  constructor(key = generateKey()) {
    this.#key = key;
  }

  /** Returns the bytes of a `.kivoapp` file. */
  pack({ spec, versionId, author, assets }: PackageContent): Uint8Array<ArrayBuffer> {
    const { meta } = spec;
    const files: Record<string, Uint8Array> = { 'spec.json': strToU8(JSON.stringify(spec)) };
    for (const [name, { bytes }] of assets) files[`assets/${name}`] = bytes;
    // Serialized once, so that the hashed text and the zipped text are identical. `files` holds
    // only the spec and assets here, as a manifest cannot list its own hash.
    const manifest = JSON.stringify({
      format: 1,
      app: { id: meta.id, versionId, name: pickAppName(meta), permissions: declaredPermissions(meta) },
      author,
      files: Object.entries(files).map(([path, bytes]) => ({ path, sha256: sha256Hex(bytes) })),
    });
    // Ed25519 takes no separate digest, hence `null`. The signed message is the hash as hex text,
    // which `verify` must receive in the same form.
    const value = sign(null, Buffer.from(sha256Hex(manifest)), this.#key).toString('base64');
    return zipSync({
      'manifest.json': strToU8(manifest),
      'signature.json': strToU8(JSON.stringify({ alg: 'ed25519', value })),
      ...files,
    });
  }

  verify(contentHash: string, signature: string): boolean {
    return verify(null, Buffer.from(contentHash), createPublicKey(this.#key), Buffer.from(signature, 'base64'));
  }
}

/** For example "fs.read:documents" and "clipboard". */
function declaredPermissions({ rarezaz }: AppMeta): string[] {
  const { fs, ...flags } = rarezaz?.permissions ?? {};
  return [
    ...(fs?.read ?? []).map(scope => `fs.read:${scope}`),
    ...(fs?.write ?? []).map(scope => `fs.write:${scope}`),
    ...Object.entries(flags).flatMap(([name, isGranted]) => (isGranted ? name : [])),
  ];
}
