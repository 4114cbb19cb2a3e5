import type { IpcErrorEnvelope } from '../shared/ipc-error.ts';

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
