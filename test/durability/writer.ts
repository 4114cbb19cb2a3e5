// Writes rows and files as fast as it can and prints each once it is acknowledged, until it is killed.
import { randomInt, randomUUID } from 'node:crypto';
import { writeSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWrite, db, installLocalDb } from '#infra/db/db.ts';
import { ensureLocalPlatformSchema } from '#infra/db/local-schema.ts';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { apps, sessionLogs, sessions, users } from '#infra/db/schema.ts';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { installLocalObjectStore } from '#infra/storage/object-store.ts';
import { writeAsset } from '#modules/apps/assets/service.ts';
import { AppProcesses, installAppProcesses } from '#platform/operations/app-data/app-processes.ts';
import { invokeUnlogged } from '#platform/operations/invoke.ts';

/**
 * The same folder is passed again after each kill, so the setup has to cope with the data of
 * earlier writers.
 */
const folder = process.argv[2] as string;
const [database, files] = [join(folder, 'data.db'), join(folder, 'files')];
const local = createLocalSqliteDb(database);
ensureLocalPlatformSchema(local);
// The inserts below go through the shared `db`, so the database has to be installed before them.
installLocalDb(local);
installLocalObjectStore(new FsObjectStore(files));
installAppProcesses(new AppProcesses(database, files));

const createdAt = new Date();
const own = { ownerId: 'owner', appId: 'app', createdAt };
// After a restart the user and the app exist already, and the insert must then do nothing instead
// of failing.
await db.insert(users).values({ id: 'owner', email: 'o', createdAt }).onConflictDoNothing();
await db
  .insert(apps)
  .values({ id: 'app', ownerId: 'owner', slug: 'app', name: 'app', spec: {}, createdAt, updatedAt: createdAt })
  .onConflictDoNothing();

/**
 * Writes synchronously, so the line has left the process when the call returns and a kill right
 * after it can't lose it. Call it only once the write has been awaited, or the test will expect
 * data that was never promised.
 */
const acknowledge = (kind: string, id: string) => writeSync(1, `${kind} ${id}\n`);

while (true) {
  const id = randomUUID();
  // The log takes the id of its session, which lets the test compare the two tables id by id.
  await atomicWrite(() => [
    db.insert(sessions).values({ id, state: { id }, ...own }),
    db.insert(sessionLogs).values({ id, sessionId: id, kind: 'error', payload: id, ...own }),
  ]);
  acknowledge('session', id);
  // The content starts with its own length, so that a partial file is detectable.
  const bytes = Buffer.alloc(randomInt(4, 300_000), 7);
  // Overwrites the first four filler bytes, which is why the random length starts at 4.
  bytes.writeUInt32LE(bytes.length);
  // With only three names, files soon replace earlier ones of the same name.
  const name = `asset-${randomInt(3)}`;
  const asset = { tenantId: 'owner', appId: 'app', scope: 'app-asset', mimeType: 'text/plain', name, bytes } as const;
  acknowledge('file', (await writeAsset(asset)).meta.id);
  // Enough for the app's data process.
  const rows = Array.from({ length: 1000 }, () => ({ batch: id, text: 'x'.repeat(1000) }));
  // Each row carries the batch id, so the test can count the rows of a batch and notice a partial
  // insert.
  await invokeUnlogged('platform.db.insert', { collection: 'notes', rows }, { tenantId: 'owner', appId: 'app' });
  acknowledge('rows', id);
}
