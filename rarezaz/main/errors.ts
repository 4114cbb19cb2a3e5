import type { IpcErrorEnvelope } from '../shared/ipc-error.ts';
import { PRODUCT_NAME } from '../shared/product.ts';

/** A refusal at the host's boundary, with a status in the sense of HTTP. */
export class RouteError extends Error {
  override readonly name = 'RouteError';
  readonly status: number;
  readonly code: string | undefined;

  constructor(message: string, status: number, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** For what this version of the host has a name but no means for yet. */
export const notAvailable = (what: string): RouteError =>
  new RouteError(`${what}: not available in this version of ${PRODUCT_NAME}`, 501, 'not_available');

/** A call to the service that failed or was never made. Without a status no answer came. */
export class CloudError extends Error {
  override readonly name = 'CloudError';
  readonly status: number | undefined;
  readonly code: string | undefined;

  constructor(message: string, status?: number, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** What a page is told of a failure. */
export function failure(thrown: unknown): IpcErrorEnvelope {
  if (!Error.isError(thrown)) return { __kivoIpcError: true, message: String(thrown) };
  const { message } = thrown;
  if (!(thrown instanceof RouteError || thrown instanceof CloudError)) return { __kivoIpcError: true, message };
  return { __kivoIpcError: true, message, status: thrown.status, code: thrown.code };
}
