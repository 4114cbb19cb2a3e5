// Turns the database's errors into sentences for the user. Their own messages are SQL.
import { collectMessage, ExpectedError } from '../errors.ts';
import { asExpectedAppDataError } from './constraint-errors.ts';

const SQLITE_ERROR = 1;
const SQLITE_BUSY = 5;
const SQLITE_FULL = 13;
const SQLITE_SCHEMA = 17;

const DATABASE_ERROR = 'database_error';
/** The code of the error for a database that is damaged, in whole or in part. */
export const DATABASE_DAMAGED = 'database_damaged';
export const DISK_FULL = 'disk_full';

interface Failure {
  readonly code: string;
  readonly message: string;
}

const BUSY: Failure = {
  code: 'database_busy',
  message: 'Another program is using the data on this device. Close it and try again.',
};
const BLOCKED: Failure = {
  code: 'database_blocked',
  message: "The data on this device can't be opened or changed. Check the permissions of its folder.",
};
const DAMAGED: Failure = {
  code: DATABASE_DAMAGED,
  message: 'Some of the data on this device is damaged. Quit and start again to choose what happens to it.',
};
const TOO_MUCH: Failure = {
  code: 'too_much_data',
  message: 'This is too much data at once. Try again with less.',
};

/** By SQLite's primary result code. */
const FAILURES: ReadonlyMap<number, Failure> = new Map([
  [SQLITE_ERROR, { code: DATABASE_ERROR, message: 'The app asked for something that its database cannot do.' }],
  [3, BLOCKED],
  [SQLITE_BUSY, BUSY],
  [6, BUSY],
  [7, TOO_MUCH],
  [8, BLOCKED],
  [10, { code: 'disk_error', message: 'The disk reported an error. Check that it is connected and try again.' }],
  [11, DAMAGED],
  [SQLITE_FULL, { code: DISK_FULL, message: 'The disk is full. Free up some space and try again.' }],
  [14, BLOCKED],
  [18, TOO_MUCH],
  [26, DAMAGED],
]);
const OTHER: Failure = { code: DATABASE_ERROR, message: 'The data on this device could not be read or changed.' };

/** Returns an error for the user if the database has failed, otherwise null. Logs a failure that is a bug. */
export function asDatabaseError(failure: unknown): ExpectedError | null {
  const constraint = asExpectedAppDataError(failure);
  if (constraint) return constraint;
  const result = resultCode(failure);
  if (result === undefined) return null;
  const { code, message } = FAILURES.get(result) ?? OTHER;
  if (code === DATABASE_ERROR) console.error('[database]', failure);
  return new ExpectedError(message, code);
}

/** Whether SQLite rejected the statement itself, as opposed to a locked, full or corrupt database. */
export function isStatementError(failure: unknown): boolean {
  const code = resultCode(failure);
  // D1 only reports the code in the message.
  return code === undefined ? /\bSQLITE_ERROR\b/.test(collectMessage(failure)) : code === SQLITE_ERROR;
}

/** Whether another process is writing, or creates and drops tables faster than this one can read the schema. */
export const isBusy = (failure: unknown): boolean => [SQLITE_BUSY, SQLITE_SCHEMA].includes(resultCode(failure) ?? 0);

export const isDiskFull = (failure: unknown): boolean => resultCode(failure) === SQLITE_FULL;

const MAX_CAUSE_DEPTH = 5;

/** SQLite's primary result code, from anywhere in the `cause` chain. Files on a full disk fail like the database. */
function resultCode(failure: unknown, depth = 0): number | undefined {
  if (!Error.isError(failure) || depth > MAX_CAUSE_DEPTH) return undefined;
  const { errcode, code } = failure as Error & { errcode?: unknown; code?: unknown };
  if (typeof errcode === 'number') return errcode & 0xff;
  return code === 'ENOSPC' || code === 'EDQUOT' ? SQLITE_FULL : resultCode(failure.cause, depth + 1);
}
