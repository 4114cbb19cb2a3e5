import type { files } from '#infra/db/schema.ts';
import { markExpected } from '#infra/errors.ts';

/** The purpose of a stored file. "legacy" files are uploads, which no app references by name. */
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
  /** Epoch milliseconds. */
  readonly createdAt: number;
}

export type AssetErrorCode =
  'ASSET_NAME_INVALID' | 'ASSET_MIME_NOT_ALLOWED' | 'ASSET_TOO_LARGE' | 'ASSET_QUOTA_EXCEEDED';

/** A rejected asset. The message is meant for the uploader. */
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
