// Access policies, members and share links.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { apps, appVersions, sessions } from './apps.ts';
import { belongsTo, flag, instant, json } from './columns.ts';
import { users } from './people.ts';

/**
 * Since the version id is the primary key, a version has at most one policy, and the policy goes
 * when the version does. `policy` is a plain text column, not a `json` one, so Drizzle hands back
 * the stored string and the reader has to parse it.
 */
export const appAccessPolicies = sqliteTable('app_access_policies', {
  versionId: text('version_id')
    .primaryKey()
    .references(() => appVersions.id, { onDelete: 'cascade' }),
  policy: text('policy').notNull(),
  createdAt: instant('created_at').notNull(),
});

/**
 * A member is known by email first: `userId` may be null, `email` may not. SQLite treats nulls in
 * a unique index as distinct, so two rows of an app with a null user and different emails both
 * fit, while the same email twice is refused. Emails are compared byte by byte, so a difference in
 * case makes a second member. Deleting the user deletes the membership; deleting the inviter only
 * clears `invitedBy`.
 */
export const appMembers = sqliteTable(
  'app_members',
  {
    id: text('id').primaryKey(),
    appId: belongsTo('app_id', () => apps.id),
    userId: text('user_id').references(() => users.id, { onDelete: 'cascade' }),
    email: text('email').notNull(),
    roles: json('roles').notNull(),
    status: text('status', { enum: ['invited', 'active', 'disabled', 'requested'] }).notNull(),
    invitedBy: text('invited_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
    joinedAt: instant('joined_at'),
    lastSeenAt: instant('last_seen_at'),
  },
  table => [
    uniqueIndex('app_members_app_user_unique').on(table.appId, table.userId),
    uniqueIndex('app_members_app_email_unique').on(table.appId, table.email),
    index('app_members_user_idx').on(table.userId),
    index('app_members_email_idx').on(table.email),
  ],
);

/**
 * At most one row per app, and an app may have none, so readers need a fallback. `ownerRoles` has
 * no default, which keeps null apart from an empty list, unlike the two role lists above it.
 */
export const appMemberSettings = sqliteTable('app_member_settings', {
  appId: text('app_id')
    .primaryKey()
    .references(() => apps.id, { onDelete: 'cascade' }),
  joinRequests: flag('join_requests').notNull().default(false),
  inviterRoles: json('inviter_roles').notNull().default([]),
  grantableRoles: json('grantable_roles').notNull().default([]),
  ownerRoles: json('owner_roles'),
  updatedAt: instant('updated_at').notNull(),
});

/**
 * Links are looked up by the unique hash. Revoking sets a time, so the row and its hash stay. The
 * link outlives the account of its creator, with `createdBy` set to null.
 */
export const appShareLinks = sqliteTable(
  'app_share_links',
  {
    id: text('id').primaryKey(),
    appId: belongsTo('app_id', () => apps.id),
    tokenHash: text('token_hash').notNull(),
    expiresAt: instant('expires_at'),
    revokedAt: instant('revoked_at'),
    createdBy: text('created_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('app_share_links_app_idx').on(table.appId),
    uniqueIndex('app_share_links_token_unique').on(table.tokenHash),
  ],
);

/**
 * Unlike an app link, this one goes when its creator is deleted, as it does with its session, app
 * or version. There is no expiry column; `revokedAt` and `hiddenAt` are separate, so one can be
 * set without the other.
 */
export const sessionShareLinks = sqliteTable(
  'session_share_links',
  {
    id: text('id').primaryKey(),
    sessionId: belongsTo('session_id', () => sessions.id),
    appId: belongsTo('app_id', () => apps.id),
    versionId: belongsTo('version_id', () => appVersions.id),
    tokenHash: text('token_hash').notNull(),
    createdBy: belongsTo('created_by', () => users.id),
    snapshotJson: text('snapshot_json').notNull(),
    includesChat: flag('includes_chat').notNull().default(false),
    grantsAppAccess: flag('grants_app_access').notNull().default(false),
    revokedAt: instant('revoked_at'),
    reportCount: integer('report_count').notNull().default(0),
    hiddenAt: instant('hidden_at'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('session_share_links_session_idx').on(table.sessionId),
    index('session_share_links_app_idx').on(table.appId),
    index('session_share_links_created_by_idx').on(table.createdBy),
    uniqueIndex('session_share_links_token_unique').on(table.tokenHash),
    index('session_share_links_report_idx').on(table.reportCount, table.createdAt),
  ],
);
