// The device's single user: an id stored in the data directory, and a matching row in the users table.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { count, desc, eq, like } from 'drizzle-orm';
import { fieldAt, parseJson } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { apps, users } from '#infra/db/schema.ts';
import { writeFileAtomically } from '#infra/storage/write-file.ts';
import type { UserViewer } from '#modules/auth/viewer.ts';

export const DEVICE_FILE = 'device.json';
const ID_PREFIX = 'device-';
const DISPLAY_NAME = 'This device';

/**
 * Returns the id that owns all local apps. A new id would lock the user out of them, so if the file is lost or damaged,
 * the id is recovered from the database.
 */
export async function loadOrCreateDeviceId(dataDir: string): Promise<string> {
  const path = join(dataDir, DEVICE_FILE);
  // An unreadable file counts as absent.
  const inFile = fieldAt(parseJson(await readFile(path, 'utf8').catch(() => undefined)), 'deviceUserId');
  const inDatabase = await deviceUserIds();
  const isUsable = typeof inFile === 'string' && inFile !== '';
  if (isUsable && (inDatabase.length === 0 || inDatabase.includes(inFile))) return inFile;

  const deviceUserId = inDatabase[0] ?? `${ID_PREFIX}${randomUUID()}`;
  await writeFileAtomically(path, JSON.stringify({ deviceUserId, createdAt: new Date().toISOString() }, null, 2));
  return deviceUserId;
}

/** Older hosts added a user after every lost file, so there may be several. The one with the most apps comes first. */
async function deviceUserIds(): Promise<string[]> {
  const rows = await db
    .select({ id: users.id })
    .from(users)
    .leftJoin(apps, eq(apps.ownerId, users.id))
    .where(like(users.id, `${ID_PREFIX}%`))
    .groupBy(users.id)
    .orderBy(desc(count(apps.id)), users.createdAt);
  return rows.map(({ id }) => id);
}

/** Returns the viewer all windows act as, and inserts its row on the first run. */
export async function findOrAddDeviceUser(id: string): Promise<{ viewer: UserViewer; firstRun: boolean }> {
  const { email, username, displayName } = users;
  const row = await db.select({ email, username, displayName }).from(users).where(eq(users.id, id)).get();
  const profile = row ?? { email: `${id}@device.localhost`, username: null, displayName: DISPLAY_NAME };
  if (!row) await db.insert(users).values({ id, ...profile, createdAt: new Date() });
  const user = {
    id,
    ...profile,
    displayName: profile.displayName ?? DISPLAY_NAME,
    avatarUrl: null,
    role: 'user' as const,
    mustChangePassword: false,
    emailVerified: false,
    authVia: 'device',
  };
  return { viewer: { kind: 'user', user, owner: { userId: id } }, firstRun: !row };
}
