import type { Json } from './protocols/anthropic.ts';
import { errorResponse } from './protocols/dispatch.ts';
import { debug } from './providers/debug.ts';

interface Refusal {
  readonly status: number;
  readonly message: (subject: string) => string;
  readonly debugLabel?: string;
  readonly details?: Json;
}

const REFUSALS = {
  missingToken: { status: 401, message: () => 'missing token', debugLabel: 'missing token' },
  invalidToken: { status: 401, message: () => 'invalid or expired token', debugLabel: 'invalid/expired token' },
  overQuota: {
    status: 429,
    message: () => 'this invoke has exhausted its request budget',
    debugLabel: 'token over request quota',
  },
  unboundToken: {
    status: 502,
    message: () => 'token is not bound to a provider (re-run the turn)',
    debugLabel: 'token has no bound provider',
  },
  providerMissing: { status: 502, message: id => `provider ${id} no longer exists`, debugLabel: 'provider missing' },
  unsupportedPath: {
    status: 404,
    message: protocol => `path not supported by ${protocol} provider`,
    debugLabel: 'non-messages path on openai-protocol provider',
  },
  invalidBody: { status: 400, message: () => 'request body is not a valid messages payload' },
  // The official client then sends the whole conversation, now and from then on.
  unsupportedThread: {
    status: 400,
    message: () => 'this provider stores no messages: send the whole conversation without a thread',
    details: { error_code: 'thread_unsupported_request', unsupported: ['thread'] },
  },
  unreachable: {
    status: 502,
    message: reason => `upstream fetch failed: ${reason}`,
    debugLabel: 'upstream fetch failed',
  },
} satisfies Record<string, Refusal>;

/** The gateway's own error reply. `subject` is what its message names, if anything. */
export function refuse(kind: keyof typeof REFUSALS, subject = ''): Response {
  const { status, message, debugLabel, details }: Refusal = REFUSALS[kind];
  if (debugLabel) debug(`${status} ${debugLabel}`, subject || undefined);
  return errorResponse(status, message(subject), details);
}
