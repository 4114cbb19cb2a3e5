// Reads `.kivoapp` packages and checks their integrity. Signatures and revocation are checked by the service, and
// compatibility by the app store.
import { createHash } from 'node:crypto';
import type { AppAuthor } from '#rarezaz/shared/installed-app.ts';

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

export const sha256 = (content: Uint8Array | string): string => createHash('sha256').update(content).digest('hex');
