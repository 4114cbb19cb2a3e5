// The device's single user: an id stored in the data directory, and a matching row in the users table.
import { randomUUID } from 'node:crypto';
import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { fieldAt, parseJson } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { users } from '#infra/db/schema.ts';
import { writeWholeFile } from '#infra/storage/write-file.ts';
import type { UserViewer } from '#modules/apps/viewer.ts';

export const DEVICE_FILE = 'device.json';
const DISPLAY_NAME = 'This device';

/**
 * Returns the id that owns all local apps. A new id would orphan them, so one is generated only if the file is missing
 * or has no id; any other read error aborts startup.
 */
export async function loadOrCreateDeviceId(dataDir: string): Promise<string> {
  const path = join(dataDir, DEVICE_FILE);
  const content = await readFile(path, 'utf8').catch(error => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
  const known = fieldAt(parseJson(content), 'deviceUserId');
  if (typeof known === 'string' && known !== '') return known;

  const now = new Date();
  // Keep the damaged file, so that the id can be recovered by hand.
  if (content !== undefined) await rename(path, join(dataDir, `device.unusable-${now.getTime()}.json`));
  const deviceUserId = `device-${randomUUID()}`;
  await writeWholeFile(path, JSON.stringify({ deviceUserId, createdAt: now.toISOString() }, null, 2));
  return deviceUserId;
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
