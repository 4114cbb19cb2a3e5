import type { files } from '#infra/db/schema.ts';
import { markExpected } from '#infra/errors.ts';

/** What a stored file is for. "legacy" files are uploads, which no app refers to by name. */
export type AssetScope = (typeof files.$inferSelect)['scope'];

export interface AssetMeta {
  readonly id: string;
  readonly appId: string;
  readonly scope: AssetScope;
  readonly name: string;
  readonly mimeType: string | null;
  readonly size: number;
  readonly label: string | null;
  readonly description: string | null;
  /** Milliseconds since 1970. */
  readonly createdAt: number;
}

export type AssetErrorCode =
  'ASSET_NAME_INVALID' | 'ASSET_MIME_NOT_ALLOWED' | 'ASSET_TOO_LARGE' | 'ASSET_QUOTA_EXCEEDED';

/** Why an asset was not taken, for whoever gave it. */
export class AssetServiceError extends Error {
  readonly code: AssetErrorCode;
  readonly details: Readonly<Record<string, unknown>>;

  constructor(code: AssetErrorCode, message: string, details: Readonly<Record<string, unknown>> = {}) {
    super(message);
    this.name = 'AssetServiceError';
    this.code = code;
    this.details = details;
    markExpected(this);
  }
}
