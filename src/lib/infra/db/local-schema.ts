import { LOCAL_PLATFORM_DDL } from './local-schema.generated.ts';
import { inTransaction, type LocalDb } from './local-sqlite.ts';

/** Creates missing platform tables and indexes in one transaction. Existing ones are not altered. */
export function ensureLocalPlatformSchema({ sqlite }: Pick<LocalDb, 'sqlite'>): void {
  inTransaction(sqlite, () => {
    for (const statement of LOCAL_PLATFORM_DDL) sqlite.exec(statement);
  });
}
