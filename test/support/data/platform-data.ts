// Platform data for tests: a fresh database behind `db`, and files in a folder of their own.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { db, installLocalDb } from '#infra/db/db.ts';
import { ensureLocalPlatformSchema } from '#infra/db/local-schema.ts';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { apps, users } from '#infra/db/schema.ts';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { installLocalObjectStore } from '#infra/storage/object-store.ts';
import { AppProcesses, installAppProcesses } from '#platform/operations/app-data/app-processes.ts';

/** Puts a new database and object store in use. Call `close` when the test is over. */
export function openPlatformData(path = ':memory:') {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-test-'));
  const local = createLocalSqliteDb(path);
  ensureLocalPlatformSchema(local);
  installLocalDb(local);
  const files = join(folder, 'files');
  installLocalObjectStore(new FsObjectStore(files));
  if (path !== ':memory:') installAppProcesses(new AppProcesses(path, files));
  return {
    folder,
    sqlite: local.sqlite,
    close() {
      installAppProcesses(undefined);
      installLocalDb(undefined);
      installLocalObjectStore(undefined);
      local.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export async function addUser(id: string, values: Partial<typeof users.$inferInsert> = {}): Promise<string> {
  await db.insert(users).values({ id, email: `${id}@example.org`, createdAt: new Date(0), ...values });
  return id;
}

/** A minimal app document with the given fields. */
export const appSpec = (values: Readonly<Record<string, unknown>> = {}) => ({
  version: '0.1',
  meta: { id: 'app', name: 'App' },
  pages: {},
  ...values,
});

export async function addApp(
  id: string,
  ownerId: string,
  values: Partial<typeof apps.$inferInsert> = {},
): Promise<string> {
  const made = { createdAt: new Date(0), updatedAt: new Date(0) };
  await db.insert(apps).values({ id, ownerId, slug: id, name: id, spec: appSpec(), ...made, ...values });
  return id;
}
