import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { db } from '#infra/db/db.ts';
import { appMembers, users } from '#infra/db/schema.ts';
import { resolveAccessContext } from '#modules/apps/members/access-resolution.ts';
import { isActiveAppMember, roleList } from '#modules/apps/members/members.ts';
import { avatarUrlForUser } from '#modules/auth/avatar.ts';
import { defineOperation } from '../operation.ts';

export const membersList = defineOperation({
  description:
    "List the app's members: the people the author invited and gave roles, for an assignee picker or to show who created a row (match a row's _createdBy with a member's id). Returns [{id, name, avatar, roles}]. `role` narrows the list to the holders of that role. Only the author and members see the list; anyone else gets an empty one. Read it through a declared query, not a collection.",
  paramsSchema: z.object({ role: z.string().optional().describe('Role id; only members who hold it are listed.') }),
  outputSchema: z.array(
    z.object({
      id: z.string(),
      name: z.string().nullable(),
      avatar: z.string().nullable(),
      roles: z.array(z.string()),
      /** The invitation's e-mail address. Only returned to the owner. */
      email: z.string().optional(),
    }),
  ),
  async handler({ role }, context) {
    const { appId, viewer } = context;
    const { policy, isOwner } = context.access ?? (await resolveAccessContext(context));
    if (!isOwner && !(viewer?.kind === 'user' && (await isActiveAppMember(appId, viewer.id)))) return [];
    const rows = await db
      .select()
      .from(appMembers)
      .innerJoin(users, eq(users.id, appMembers.userId))
      .where(and(eq(appMembers.appId, appId), eq(appMembers.status, 'active')));
    const members = rows.map(({ users: user, app_members: member }) => ({
      id: user.id,
      name: user.displayName || user.username || null,
      avatar: avatarUrlForUser(user),
      roles: roleList(member.roles).filter(id => policy.roles.includes(id)),
      ...(isOwner && { email: member.email }),
    }));
    return role === undefined ? members : members.filter(({ roles }) => roles.includes(role));
  },
});
