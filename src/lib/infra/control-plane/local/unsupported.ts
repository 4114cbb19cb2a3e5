import { ExpectedError } from '#infra/errors.ts';

export const UNSUPPORTED_ON_RAREZAZ = 'unsupported_on_rarezaz';

/** For an operation that only the service can run, when there is no service to forward it to. */
export function unsupportedOnRarezaz(operation: string): ExpectedError {
  const message = `'${operation}' is not available on this desktop host (no cloud connection)`;
  return new ExpectedError(message, UNSUPPORTED_ON_RAREZAZ);
}
