import { collectMessage, ExpectedError } from '../errors.ts';

const SQLITE_ERROR = 1;
const SQLITE_FULL = 13;

/** Whether SQLite rejected the statement itself, as opposed to a locked, full or corrupt database. */
export function isStatementError(failure: unknown): boolean {
  const code = resultCode(failure);
  // D1 only reports the code in the message.
  return code === undefined ? /\bSQLITE_ERROR\b/.test(collectMessage(failure)) : code === SQLITE_ERROR;
}

/** Returns an error for the user if a statement failed because the disk is full, otherwise null. */
export function asDiskFullError(failure: unknown): ExpectedError | null {
  if (resultCode(failure) !== SQLITE_FULL) return null;
  return new ExpectedError('The disk is full. Free up some space and try again.', 'disk_full');
}

/** SQLite's primary result code, from anywhere in the `cause` chain. */
function resultCode(failure: unknown): number | undefined {
  for (let error = failure; Error.isError(error); error = error.cause) {
    const { errcode } = error as Error & { errcode?: unknown };
    if (typeof errcode === 'number') return errcode & 0xff;
  }
  return undefined;
}
