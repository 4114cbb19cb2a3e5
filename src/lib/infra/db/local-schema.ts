import { LOCAL_PLATFORM_DDL } from './local-schema.generated.ts';
import { inTransaction, type LocalDb } from './local-sqlite.ts';

/** Creates what is missing of the platform's tables and indexes, all or nothing. What exists is left as it is. */
export function ensureLocalPlatformSchema({ sqlite }: Pick<LocalDb, 'sqlite'>): void {
  inTransaction(sqlite, () => {
    for (const statement of LOCAL_PLATFORM_DDL) sqlite.exec(statement);
  });
}
