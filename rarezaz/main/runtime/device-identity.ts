// The one person of this installation: an id in a file of the data directory, and their row among the users.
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
 * The id that all apps of this installation belong to. Whoever gets a new one no longer sees their apps: only a file
 * that is not there, or that holds no id, is replaced. Any other failure to read it ends the start.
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
  // Whoever can still read the id in it can put it back.
  if (content !== undefined) await rename(path, join(dataDir, `device.unusable-${now.getTime()}.json`));
  const deviceUserId = `device-${randomUUID()}`;
  await writeWholeFile(path, JSON.stringify({ deviceUserId, createdAt: now.toISOString() }, null, 2));
  return deviceUserId;
}

/** The viewer that every window acts for. Their row is written at the first start. */
export async function findOrAddDeviceUser(id: string): Promise<{ viewer: UserViewer; firstRun: boolean }> {
  const { email, username, displayName } = users;
  const row = await db.select({ email, username, displayName }).from(users).where(eq(users.id, id)).get();
  const facts = row ?? { email: `${id}@device.localhost`, username: null, displayName: DISPLAY_NAME };
  if (!row) await db.insert(users).values({ id, ...facts, createdAt: new Date() });
  const user = {
    id,
    ...facts,
    displayName: facts.displayName ?? DISPLAY_NAME,
    avatarUrl: null,
    role: 'user' as const,
    mustChangePassword: false,
    emailVerified: false,
    authVia: 'device',
  };
  return { viewer: { kind: 'user', user, owner: { userId: id } }, firstRun: !row };
}
