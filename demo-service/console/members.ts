import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { DAY_MS } from '#base/durations.ts';
import { escapeHtml } from '#base/escape-html.ts';
import {
  type InviteResult,
  MAX_INVITE_EMAILS,
  type MemberListItem,
  type MembersReply,
} from '#rarezaz/shared/app-console.ts';
import { page, type Routes, refuse, withOwnApp } from '../http.ts';
import type { ServiceApp } from '../service-state.ts';
import { appRecord } from './app-record.ts';

const MAX_MEMBERS = 500;
const MAX_INVITES_PER_DAY = 200;

const Roles = z.array(z.string());
const InvitationSchema = z.object({ emails: z.array(z.string()).min(1).max(MAX_INVITE_EMAILS), roles: Roles });
const MemberChangeSchema = z.object({ status: z.enum(['active', 'disabled']).optional(), roles: Roles.optional() });
const SettingsSchema = z.object({
  joinRequests: z.boolean().exactOptional(),
  inviterRoles: Roles.exactOptional(),
  grantableRoles: Roles.exactOptional(),
  ownerRoles: Roles.nullable().exactOptional(),
});

export const MEMBER_ROUTES: Routes = {
  'GET /api/apps/:appId/members': withOwnApp(
    (app): MembersReply => ({
      members: [...app.members.values()].reverse(),
      settings: app.memberSettings,
      visibility: appRecord(app).visibility,
    }),
  ),
  'POST /api/apps/:appId/members': withOwnApp((app, call) => {
    const { emails, roles } = InvitationSchema.parse(call.json());
    return refuseUnknownRoles(app, roles) ?? { results: emails.map(email => invite(app, email, roles)) };
  }),
  'PUT /api/apps/:appId/members/settings': withOwnApp((app, call) => {
    app.memberSettings = { ...app.memberSettings, ...SettingsSchema.parse(call.json()) };
    return { settings: app.memberSettings };
  }),
  'PATCH /api/apps/:appId/members/:memberId': withOwnApp((app, call) => {
    const member = app.members.get(call.params.memberId ?? '');
    if (!member) return noSuchMember();
    const { status = member.status, roles = member.roles } = MemberChangeSchema.parse(call.json());
    // A member may keep a role that the document has dropped, but can't be given one.
    const refusal = refuseUnknownRoles(
      app,
      roles.filter(role => !member.roles.includes(role)),
    );
    if (refusal) return refusal;
    const changed = { ...member, roles, status: status === 'active' && !member.userId ? 'invited' : status } as const;
    app.members.set(member.id, changed);
    return { member: changed };
  }),
  'DELETE /api/apps/:appId/members/:memberId': withOwnApp(({ members }, { params: { memberId = '' } }) =>
    members.delete(memberId) ? { ok: true } : noSuchMember(),
  ),
  // Stands in for the web site's form on which a signed-in visitor asks to join a private app.
  'POST /apps/:appId': ({ params: { appId = '' }, body }, service) => {
    const app = service.apps.get(appId);
    if (!app || !acceptsJoinRequests(app)) return refuse(404, 'App not found');
    const email = normalizeEmail(new URLSearchParams(body.toString()).get('email') ?? '');
    const code = admissionRefusalCode(app, email);
    if (code) return refuse(400, 'This address cannot ask to join', code);
    addMember(app, { email, userId: service.addUser(email).id, status: 'requested', roles: [] });
    return page(`<p>${escapeHtml(email)} is waiting for the owner's approval.`);
  },
};

export const acceptsJoinRequests = (app: ServiceApp): boolean =>
  app.memberSettings.joinRequests && appRecord(app).visibility === 'private';

const noSuchMember = (): Response => refuse(404, 'Member not found');
const normalizeEmail = (email: string): string => email.trim().toLowerCase();

function refuseUnknownRoles({ spec }: ServiceApp, roles: readonly string[]): Response | undefined {
  const unknown = roles.find(role => !spec.access?.roles?.some(({ id }) => id === role));
  return unknown === undefined ? undefined : refuse(400, `The app declares no role "${unknown}"`, 'unknown_role');
}

function invite(app: ServiceApp, typed: string, roles: readonly string[]): InviteResult {
  const email = normalizeEmail(typed);
  const isRateLimited = Date.now() - (app.invitedAt.at(-MAX_INVITES_PER_DAY) ?? 0) < DAY_MS;
  const code = admissionRefusalCode(app, email) ?? (isRateLimited && 'invite_rate_limited');
  if (code) return { ok: false, email: typed, code };
  app.invitedAt.push(Date.now());
  // The demo service sends no mail.
  return { ok: true, member: addMember(app, { email, userId: null, status: 'invited', roles }), emailSent: false };
}

function admissionRefusalCode({ members }: ServiceApp, email: string): string | undefined {
  if (!z.email().safeParse(email).success) return 'invalid_email';
  if (members.values().some(member => member.email === email)) return 'member_exists';
  return members.size >= MAX_MEMBERS ? 'member_limit' : undefined;
}

function addMember(app: ServiceApp, fields: Omit<MemberListItem, 'id' | 'name'>): MemberListItem {
  const member = { id: randomUUID(), name: null, createdAt: new Date().toISOString(), ...fields };
  app.members.set(member.id, member);
  return member;
}
