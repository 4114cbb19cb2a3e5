// A name that a person gave is locked: no automatic name replaces it. An emptied name opens the session to them again.
import { and, eq, isNull } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { sessions } from '#infra/db/schema.ts';
import { ownSession } from './own-session.ts';

function tidyName(text: string, longest: number): string {
  const name = text.replace(/\s+/g, ' ').trim().slice(0, longest);
  // A cut through a character of two units would leave half of it.
  return name.isWellFormed() ? name : name.replace(/[\ud800-\udbff]$/, '');
}

/** Names a session that has no name yet. */
export async function autoNameSessionIfBlank(
  tenantId: string,
  sessionId: string,
  firstUserText: string,
): Promise<string | null> {
  return write(tidyName(firstUserText, 60), {}, and(ownSession(tenantId, sessionId), isNull(sessions.name)));
}

/** Gives a session an automatic name, which later ones leave alone unless `lock` is false. */
export async function nameSessionIfUnlocked(
  tenantId: string,
  sessionId: string,
  rawName: string,
  lock = true,
): Promise<string | null> {
  const unlocked = and(ownSession(tenantId, sessionId), eq(sessions.nameLocked, false));
  return write(tidyName(rawName, 80), { nameLocked: lock }, unlocked);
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

/** Answers the name as stored, or null when it was cleared. */
export async function renameSessionByUser(
  tenantId: string,
  sessionId: string,
  rawName: string,
): Promise<string | null> {
  const name = tidyName(rawName, 120) || null;
  await db
    .update(sessions)
    .set({ name, nameLocked: name !== null })
    .where(ownSession(tenantId, sessionId));
  return name;
}
