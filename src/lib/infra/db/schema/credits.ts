// Usage and billing. Credits are in millionths of a credit, costs in millionths of a US dollar.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { apps } from './apps.ts';
import { belongsTo, instant } from './columns.ts';
import { users } from './people.ts';

/**
 * `as const` keeps the literal strings, from which Drizzle derives the column type. The list
 * limits TypeScript code only; SQLite gets no CHECK constraint from it.
 */
const payerKinds = ['user', 'guest', 'public'] as const;
/**
 * The buckets of `creditLedger` repeat these names with the prefix `quota-`. A new tier has to be
 * added there as well, since that list isn't derived from this one.
 */
export const modelTiers = ['basic', 'advanced', 'pro'] as const;

/**
 * The kind and id together identify a balance, so the same id under two kinds gives two balances.
 * The id has no foreign key, as it isn't necessarily a user. A balance of 2.5 credits is stored as
 * 2,500,000, and integers keep sums exact.
 */
export const creditBalances = sqliteTable(
  'credit_balances',
  {
    ownerKind: text('owner_kind', { enum: payerKinds }).notNull(),
    ownerId: text('owner_id').notNull(),
    balanceMicro: integer('balance_micro').notNull().default(0),
    earliestGrantExpiresAt: instant('earliest_grant_expires_at'),
    dailyResetAt: instant('daily_reset_at'),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [uniqueIndex('credit_balances_pk').on(table.ownerKind, table.ownerId)],
);

/**
 * A user has a row per tier, so up to three. `remainingTokens` counts whole tokens, not
 * millionths. It defaults to 0, so an insert that leaves it out creates a used-up quota.
 */
export const dailyQuotaBalances = sqliteTable(
  'daily_quota_balances',
  {
    ownerKind: text('owner_kind', { enum: ['user'] }).notNull(),
    ownerId: text('owner_id').notNull(),
    tier: text('tier', { enum: modelTiers }).notNull(),
    remainingTokens: integer('remaining_tokens').notNull().default(0),
    resetAt: instant('reset_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [uniqueIndex('daily_quota_balances_pk').on(table.ownerKind, table.ownerId, table.tier)],
);

/**
 * The owner and the viewer are separate pairs, so an entry can name a viewer other than the owner
 * whose balance it concerns. There are no foreign keys: entries stay when the user, app or session
 * is deleted. A null `costMicroUsd` means that no cost was recorded, which differs from 0; a cost
 * of $0.0123 is stored as 12,300. The turn index isn't unique, so one turn can have several
 * entries, for instance in different buckets.
 */
export const creditLedger = sqliteTable(
  'credit_ledger',
  {
    id: text('id').primaryKey(),
    ownerKind: text('owner_kind', { enum: payerKinds }).notNull(),
    ownerId: text('owner_id').notNull(),
    appId: text('app_id'),
    sessionId: text('session_id'),
    reason: text('reason', {
      enum: [
        'builder',
        'inner',
        'session-naming',
        'grant',
        'signup',
        'public-seed',
        'adjust',
        'referral',
        'expire',
        'ulvo',
      ],
    }).notNull(),
    model: text('model'),
    providerId: text('provider_id'),
    inputTokens: integer('input_tokens').notNull().default(0),
    outputTokens: integer('output_tokens').notNull().default(0),
    cacheReadTokens: integer('cache_read_tokens').notNull().default(0),
    cacheWriteTokens: integer('cache_write_tokens').notNull().default(0),
    creditsMicro: integer('credits_micro').notNull(),
    balanceAfterMicro: integer('balance_after_micro'),
    viewerKind: text('viewer_kind', { enum: payerKinds }),
    viewerId: text('viewer_id'),
    bucket: text('bucket', { enum: ['credit', 'quota-basic', 'quota-advanced', 'quota-pro'] })
      .notNull()
      .default('credit'),
    modelTier: text('model_tier', { enum: modelTiers }),
    quotaTokens: integer('quota_tokens').notNull().default(0),
    costMicroUsd: integer('cost_micro_usd'),
    turnId: text('turn_id'),
    conversationTurnId: text('conversation_turn_id'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('credit_ledger_owner_idx').on(table.ownerKind, table.ownerId, table.createdAt),
    index('credit_ledger_app_idx').on(table.appId),
    index('credit_ledger_turn_idx').on(table.turnId),
  ],
);

/**
 * `expiresAt` is required, so a grant without an end can't be stored. The index lists the grants
 * of an owner by expiry, soonest first. `consumedMicro` and `clawedBackMicro` are null until they
 * are set, and sums must allow for that: in SQL, 5,000,000 minus null is null, not 5,000,000.
 */
export const creditGrants = sqliteTable(
  'credit_grants',
  {
    id: text('id').primaryKey(),
    ownerKind: text('owner_kind', { enum: payerKinds }).notNull(),
    ownerId: text('owner_id').notNull(),
    source: text('source', { enum: ['referral', 'promo', 'admin', 'subscription', 'welcome'] }).notNull(),
    amountMicro: integer('amount_micro').notNull(),
    expiresAt: instant('expires_at').notNull(),
    settledAt: instant('settled_at'),
    settleClaim: text('settle_claim'),
    consumedMicro: integer('consumed_micro'),
    clawedBackMicro: integer('clawed_back_micro'),
    referralId: text('referral_id'),
    createdAt: instant('created_at').notNull(),
  },
  table => [index('credit_grants_owner_idx').on(table.ownerKind, table.ownerId, table.expiresAt)],
);

/**
 * Failed sends are stored, too, so a count of delivered mail has to filter by `status`. The index
 * covers the mails of an owner within a period. Deleting an app deletes its rows here and so
 * lowers such a count.
 */
export const emailSends = sqliteTable(
  'email_sends',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    category: text('category').notNull(),
    status: text('status', { enum: ['sent', 'error'] }).notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [index('email_sends_owner_idx').on(table.ownerId, table.createdAt)],
);

/**
 * `ownerId` may be null, for images without an account behind them, yet a row with an owner still
 * goes with that user. `pool` defaults to `user`, so an insert for the public pool must say so, or
 * it is missing from that pool's index range. Failures are rows as well and must be filtered out
 * where only finished images count.
 */
export const imageGenerations = sqliteTable(
  'image_generations',
  {
    id: text('id').primaryKey(),
    ownerId: text('owner_id').references(() => users.id, { onDelete: 'cascade' }),
    appId: belongsTo('app_id', () => apps.id),
    pool: text('pool', { enum: ['user', 'public'] })
      .notNull()
      .default('user'),
    providerId: text('provider_id'),
    model: text('model'),
    status: text('status', { enum: ['ok', 'error'] }).notNull(),
    fileId: text('file_id'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('image_generations_owner_idx').on(table.ownerId, table.createdAt),
    index('image_generations_pool_idx').on(table.pool, table.createdAt),
  ],
);
