// Authentication. Secrets and tokens are stored only as hashes.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { belongsTo, instant } from './columns.ts';
import { users } from './people.ts';

/**
 * `userId` may be null because some kinds, such as 'waitlist_otp', can come before an account, so
 * `email` is the required link. The index on `secretHash` isn't unique: a lookup by hash alone can
 * return several rows. A secret counts only while `consumedAt` is null and `expiresAt` lies ahead.
 */
export const emailVerifications = sqliteTable(
  'email_verifications',
  {
    id: text('id').primaryKey(),
    userId: text('user_id').references(() => users.id, { onDelete: 'cascade' }),
    email: text('email').notNull(),
    kind: text('kind', {
      enum: ['signup', 'reset', 'login_otp', 'email_auth', 'password_change', 'waitlist_otp'],
    }).notNull(),
    secretHash: text('secret_hash').notNull(),
    expiresAt: instant('expires_at').notNull(),
    consumedAt: instant('consumed_at'),
    attempts: integer('attempts').notNull().default(0),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('email_verifications_user_kind_idx').on(table.userId, table.kind),
    index('email_verifications_email_kind_idx').on(table.email, table.kind),
    index('email_verifications_secret_idx').on(table.secretHash),
    index('email_verifications_expires_idx').on(table.expiresAt),
  ],
);

/**
 * A user can have many sessions, one per token. There is no column for revocation, so ending a
 * session early means deleting its row or moving `expiresAt`.
 */
export const authSessions = sqliteTable(
  'auth_sessions',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    tokenHash: text('token_hash').notNull(),
    expiresAt: instant('expires_at').notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('auth_sessions_user_idx').on(table.userId),
    uniqueIndex('auth_sessions_token_unique').on(table.tokenHash),
    index('auth_sessions_expires_idx').on(table.expiresAt),
  ],
);

/**
 * Unlike a session, a device can be revoked and keep its row, so a token check has to test
 * `revokedAt` as well as `expiresAt`. The platform names are those of Node's `process.platform`.
 */
export const rarezazDevices = sqliteTable(
  'rarezaz_devices',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    tokenHash: text('token_hash').notNull(),
    name: text('name').notNull(),
    platform: text('platform', { enum: ['darwin', 'win32', 'linux'] }),
    hostVersion: text('host_version'),
    createdAt: instant('created_at').notNull(),
    lastUsedAt: instant('last_used_at'),
    expiresAt: instant('expires_at').notNull(),
    revokedAt: instant('revoked_at'),
  },
  table => [
    index('rarezaz_devices_user_idx').on(table.userId),
    uniqueIndex('rarezaz_devices_token_unique').on(table.tokenHash),
  ],
);

/**
 * An outside account belongs to one user, though a user can link several. Match on
 * `providerAccountId`, not on `email`, which is a copy that can go stale and isn't unique.
 */
export const oauthAccounts = sqliteTable(
  'oauth_accounts',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    provider: text('provider', { enum: ['google'] }).notNull(),
    providerAccountId: text('provider_account_id').notNull(),
    email: text('email').notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    uniqueIndex('oauth_accounts_provider_account_unique').on(table.provider, table.providerAccountId),
    index('oauth_accounts_user_idx').on(table.userId),
  ],
);
