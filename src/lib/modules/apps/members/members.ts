import { and, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { appMemberSettings, appMembers } from '#infra/db/schema.ts';

/** Only "active" grants roles. */
export type MemberRecord = Pick<typeof appMembers.$inferSelect, 'id' | 'status'> & { readonly roles: string[] };

export interface MemberSettings {
  /** Signed-in users may ask to join a private app. */
  readonly joinRequests: boolean;
  /** Members with one of these roles may invite users and accept requests, granting only `grantableRoles`. */
  readonly inviterRoles: string[];
  readonly grantableRoles: string[];
  /** The roles that the owner acts in; null means all. */
  readonly ownerRoles: string[] | null;
}

/** The distinct strings of a stored list of role ids. */
export function roleList(stored: unknown): string[] {
  if (!Array.isArray(stored)) return [];
  return [...new Set(stored.filter(role => typeof role === 'string'))];
}

export async function getMemberSettings(appId: string): Promise<MemberSettings> {
  const row = await db.select().from(appMemberSettings).where(eq(appMemberSettings.appId, appId)).get();
  return {
    joinRequests: row?.joinRequests === true,
    inviterRoles: roleList(row?.inviterRoles),
    grantableRoles: roleList(row?.grantableRoles),
    ownerRoles: row?.ownerRoles == null ? null : roleList(row.ownerRoles),
  };
}

export async function findMemberForUser(appId: string, userId: string): Promise<MemberRecord | null> {
  const member = await db
    .select({ id: appMembers.id, roles: appMembers.roles, status: appMembers.status })
    .from(appMembers)
    .where(and(eq(appMembers.appId, appId), eq(appMembers.userId, userId)))
    .get();
  return member ? { ...member, roles: roleList(member.roles) } : null;
}

export async function isActiveAppMember(appId: string, userId: string): Promise<boolean> {
  return (await findMemberForUser(appId, userId))?.status === 'active';
}
