// A name set by the user is locked against automatic naming. Clearing the name unlocks it.
import { and, eq, isNull } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { sessions } from '#infra/db/schema.ts';
import { ownSession } from './own-session.ts';

function normalizeName(text: string, maxLength: number): string {
  const name = text.replace(/\s+/g, ' ').trim().slice(0, maxLength);
  // Don't split a surrogate pair when truncating.
  return name.isWellFormed() ? name : name.replace(/[\ud800-\udbff]$/, '');
}

/** Names a session that has no name yet. */
export async function autoNameSessionIfBlank(
  tenantId: string,
  sessionId: string,
  firstUserText: string,
): Promise<string | null> {
  return write(normalizeName(firstUserText, 60), {}, and(ownSession(tenantId, sessionId), isNull(sessions.name)));
}

/** Sets an automatic name, and locks it against later ones unless `lock` is false. */
export async function nameSessionIfUnlocked(
  tenantId: string,
  sessionId: string,
  rawName: string,
  lock = true,
): Promise<string | null> {
  const unlocked = and(ownSession(tenantId, sessionId), eq(sessions.nameLocked, false));
  return write(normalizeName(rawName, 80), { nameLocked: lock }, unlocked);
}

async function write(name: string, lock: { nameLocked?: boolean }, where: ReturnType<typeof and>) {
  if (name === '') return null;
  const written = await db
    .update(sessions)
    .set({ name, ...lock })
    .where(where)
    .returning({ id: sessions.id });
  return written.length > 0 ? name : null;
}

export async function sessionAcceptsAutoName(tenantId: string, sessionId: string): Promise<boolean> {
  const found = db.select({ locked: sessions.nameLocked }).from(sessions).where(ownSession(tenantId, sessionId));
  return (await found.get())?.locked === false;
}

/** Returns the stored name, or null if it was cleared. */
export async function renameSessionByUser(
  tenantId: string,
  sessionId: string,
  rawName: string,
): Promise<string | null> {
  const name = normalizeName(rawName, 120) || null;
  await db
    .update(sessions)
    .set({ name, nameLocked: name !== null })
    .where(ownSession(tenantId, sessionId));
  return name;
}
