import { LOCAL_PLATFORM_DDL } from './local-schema.generated.ts';
import { inBlockingTransaction, type LocalDb } from './local-sqlite.ts';

/** Creates missing platform tables and indexes in one transaction. Existing ones are not altered. */
export function ensureLocalPlatformSchema({ sqlite }: Pick<LocalDb, 'sqlite'>): void {
  inBlockingTransaction(sqlite, () => {
    for (const statement of LOCAL_PLATFORM_DDL) sqlite.exec(statement);
  });
}

/**
 * Empties the session logs of earlier versions once. They held the parameters of each call whole, such as a long note
 * for every letter typed.
 */
export function clearOldSessionLogs({ sqlite }: Pick<LocalDb, 'sqlite'>): void {
  if (sqlite.prepare('PRAGMA user_version').get()?.user_version !== 0) return;
  try {
    inBlockingTransaction(sqlite, () => sqlite.exec('DELETE FROM session_logs; PRAGMA user_version = 1'));
  } catch (error) {
    // A full disk must not keep the host from starting. The next start tries again.
    console.warn('[db] the old session logs were not deleted:', error);
  }
}
