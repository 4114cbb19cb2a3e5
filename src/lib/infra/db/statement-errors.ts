import { collectMessage } from '../errors.ts';

const SQLITE_ERROR = 1;

/** Whether SQLite rejected the statement itself, as opposed to a locked, full or corrupt database. */
export function isStatementError(failure: unknown): boolean {
  for (let error = failure; Error.isError(error); error = error.cause) {
    const { errcode } = error as Error & { errcode?: unknown };
    if (typeof errcode === 'number') return (errcode & 0xff) === SQLITE_ERROR;
  }
  // D1 only reports the code in the message.
  return /\bSQLITE_ERROR\b/.test(collectMessage(failure));
}
