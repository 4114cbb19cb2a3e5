import { collectMessage } from '../errors.ts';

const SQLITE_ERROR = 1;

/** Whether SQLite refused the statement itself. A locked, full or damaged database is another matter. */
export function isStatementError(failure: unknown): boolean {
  for (let error = failure; Error.isError(error); error = error.cause) {
    const { errcode } = error as Error & { errcode?: unknown };
    if (typeof errcode === 'number') return (errcode & 0xff) === SQLITE_ERROR;
  }
  // Cloud databases name the code in their message.
  return /\bSQLITE_ERROR\b/.test(collectMessage(failure));
}
