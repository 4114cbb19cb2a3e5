// Error classes shared by all layers, so that an API boundary can tell from the error alone what it may expose:
// expected errors (written for a user who can act on them), an app's own errors, and everything else (internal).
import { randomUUID } from 'node:crypto';

export type ErrorClass = 'expected' | 'app' | 'platform';

/** The result of a failed operation. */
export interface ErrorBody {
  ok: false;
  error: string;
  code?: string;
  expected?: true;
}

export const GENERIC_MESSAGE = 'An internal error occurred.';

// `Symbol.for`, so that a second copy of this module (the sandbox has one) uses the same markers.
const EXPECTED = Symbol.for('kivo.expectedError');
const APP_ERROR = Symbol.for('kivo.appError');

/** An error that the user can act on. Its message is shown unchanged. */
export class ExpectedError extends Error {
  readonly code: string;
  readonly details: Readonly<Record<string, unknown>> | undefined;

  constructor(message: string, code: string, details?: Readonly<Record<string, unknown>>) {
    super(message);
    this.name = 'ExpectedError';
    this.code = code;
    this.details = details;
    markExpected(this);
  }
}

export const markExpected = <E extends Error>(error: E): E => mark(error, EXPECTED);
export const markAppError = <E extends Error>(error: E): E => mark(error, APP_ERROR);
export const isExpectedError = (value: unknown): value is Error => isMarked(value, EXPECTED);
export const isAppError = (value: unknown): value is Error => isMarked(value, APP_ERROR);

function mark<E extends Error>(error: E, key: symbol): E {
  return Object.defineProperty(error, key, { value: true, configurable: true, writable: true });
}

function isMarked(value: unknown, key: symbol): value is Error {
  return Error.isError(value) && (value as Error & Record<symbol, unknown>)[key] === true;
}

export function classifyError(value: unknown): ErrorClass {
  if (isExpectedError(value)) return 'expected';
  return isAppError(value) ? 'app' : 'platform';
}

/** Logs an internal error and returns a generic message with a reference id that finds the log entry. */
export function sanitizeError(scope: string, error: unknown): { message: string; errorId: string } {
  const errorId = randomUUID().slice(0, 8);
  console.error(`[${scope}] error ${errorId}:`, error);
  return { message: `${GENERIC_MESSAGE} (ref: ${errorId})`, errorId };
}

/** The response body for an error whose message may be exposed, or null for an internal error. */
export function appOrExpectedErrorBody(error: unknown): ErrorBody | null {
  const kind = classifyError(error);
  if (kind === 'platform') return null;
  const { message, code } = error as Error & { code?: unknown };
  return {
    ok: false,
    error: message,
    ...(typeof code === 'string' && code !== '' && { code }),
    ...(kind === 'expected' && { expected: true }),
  };
}

/** For a failed statement the database's own error. Those around it quote all its values. */
export const innermostCause = (failure: unknown): unknown =>
  Error.isError(failure) && failure.cause !== undefined ? innermostCause(failure.cause) : failure;

const MAX_CAUSE_DEPTH = 5;

/** An error's message followed by the messages of its `cause` chain. */
export function collectMessage(failure: unknown, depth = 0): string {
  if (depth > MAX_CAUSE_DEPTH) return '';
  if (typeof failure === 'string') return failure;
  if (Error.isError(failure)) return `${failure.message} ${collectMessage(failure.cause, depth + 1)}`;
  const message = (failure as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : '';
}
