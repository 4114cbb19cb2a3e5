import type { IpcErrorEnvelope } from '../shared/ipc-error.ts';
import { PRODUCT_NAME } from '../shared/product.ts';

/** A rejected IPC request, with an HTTP-style status. */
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

/** For a feature that is in the IPC contract but not implemented yet. */
export const notAvailable = (what: string): RouteError =>
  new RouteError(`${what}: not available in this version of ${PRODUCT_NAME}`, 501, 'not_available');

/** A failed call to the service. `status` is undefined if there was no response. */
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

/** Serializes an error for a page. */
export function failure(thrown: unknown): IpcErrorEnvelope {
  if (!Error.isError(thrown)) return { __kivoIpcError: true, message: String(thrown) };
  const { message } = thrown;
  if (!(thrown instanceof RouteError || thrown instanceof CloudError)) return { __kivoIpcError: true, message };
  return { __kivoIpcError: true, message, status: thrown.status, code: thrown.code };
}
