// Operations that need the service's AI providers or mail. A desktop host forwards them; these definitions only run
// when there is nothing to forward to.
import { z } from 'zod';
import { ExpectedError } from '#infra/errors.ts';
import { defineOperation } from '../operation.ts';

export const UNSUPPORTED_ON_RAREZAZ = 'unsupported_on_rarezaz';

export function unsupportedOnRarezaz(operation: string): ExpectedError {
  const message = `'${operation}' is not available on this desktop host (no cloud connection)`;
  return new ExpectedError(message, UNSUPPORTED_ON_RAREZAZ);
}

export const serviceOnly = (name: string, description: string) =>
  defineOperation({
    description,
    paramsSchema: z.unknown(),
    handler: async () => {
      throw unsupportedOnRarezaz(name);
    },
  });
