/*
 * Packs an app's spec and assets into a zip file with a manifest that lists the SHA-256 of each,
 * and signs the hash of that manifest. One signature thus covers the contents through their
 * hashes.
 */
import { createHash, generateKeyPairSync, sign, verify } from 'node:crypto';
import { strToU8, zipSync } from 'fflate';

export interface PackageContent {
  readonly spec: { readonly meta: { readonly id: string } };
  readonly versionId: string;
  readonly name: string;
  readonly author: { readonly userId: string };
  readonly assets?: ReadonlyMap<string, { readonly bytes: Uint8Array }>;
  readonly permissions?: readonly string[];
}

const sha256 = (content: Uint8Array | string): string => createHash('sha256').update(content).digest('hex');

/** Signs packages and knows its own again. */
export class PackageSigner {
  /**
   * Made anew for each instance, so a signature is genuine only to the signer that made it.
   */
  readonly #keys = generateKeyPairSync('ed25519');

  /** The bytes of a package file. */
  pack({
    spec,
    versionId,
    name,
    author,
    assets = new Map(),
    permissions = [],
  }: PackageContent): Uint8Array<ArrayBuffer> {
    const files: Record<string, Uint8Array> = { 'spec.json': strToU8(JSON.stringify(spec)) };
    for (const [asset, { bytes }] of assets) files[`assets/${asset}`] = bytes;
    // This exact string is both hashed and zipped. Serializing it a second time could change its
    // bytes and so its hash.
    const manifest = JSON.stringify({
      format: 1,
      app: { id: spec.meta.id, versionId, name, permissions },
      author,
      files: Object.entries(files).map(([path, bytes]) => ({ path, sha256: sha256(bytes) })),
    });
    // Signs the hash's 64 hex characters as text, not its 32 raw bytes, so `isGenuine` needs the
    // hash in the same lowercase hex form.
    const value = sign(null, Buffer.from(sha256(manifest)), this.#keys.privateKey).toString('base64');
    return zipSync({
      'manifest.json': strToU8(manifest),
      'signature.json': strToU8(JSON.stringify({ alg: 'ed25519', value })),
      ...files,
    });
  }

  isGenuine(contentHash: string, signature: { readonly value: string }): boolean {
    return verify(null, Buffer.from(contentHash), this.#keys.publicKey, Buffer.from(signature.value, 'base64'));
  }
}
