// Paid plans as reported by payment providers. `planPeriods` is the source of truth for entitlements.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { belongsTo, flag, instant, json } from './columns.ts';
import { planCodes, users } from './people.ts';

/**
 * A provider's subscription id is unique only together with `provider`, so a repeated notice has
 * to update the existing row, because a second insert fails. The index on `userId` isn't unique,
 * so one user can have several subscriptions, old and current. Both period bounds may be null and
 * need a check before any date comparison. Drizzle's `enum` only narrows the TypeScript type:
 * SQLite itself would accept a status outside the list.
 */
export const subscriptions = sqliteTable(
  'subscriptions',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    provider: text('provider').notNull(),
    providerSubscriptionId: text('provider_subscription_id').notNull(),
    providerCustomerId: text('provider_customer_id').notNull(),
    providerProductId: text('provider_product_id').notNull(),
    plan: text('plan', { enum: planCodes }).notNull(),
    status: text('status', {
      enum: ['active', 'trialing', 'past_due', 'canceled', 'expired', 'paused', 'scheduled_cancel'],
    }).notNull(),
    currentPeriodStart: instant('current_period_start'),
    currentPeriodEnd: instant('current_period_end'),
    cancelAtPeriodEnd: flag('cancel_at_period_end').notNull().default(false),
    metadata: json('metadata'),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('subscriptions_provider_sub_unique').on(table.provider, table.providerSubscriptionId),
    index('subscriptions_user_idx').on(table.userId),
  ],
);

/**
 * The primary key is `id` alone, without `provider`, so storing the same event id twice fails and
 * ids from all providers share one space. `processedAt` may be null, which lets an event be stored
 * before it is handled. The index serves a query that fixes provider and type and then ranges over
 * `receivedAt`.
 */
export const webhookEvents = sqliteTable(
  'webhook_events',
  {
    id: text('id').primaryKey(),
    provider: text('provider').notNull(),
    type: text('type').notNull(),
    receivedAt: instant('received_at').notNull(),
    processedAt: instant('processed_at'),
    payload: text('payload').notNull(),
  },
  table => [index('webhook_events_type_idx').on(table.provider, table.type, table.receivedAt)],
);

/**
 * The provider's ids may be null, so a row can exist before the provider has answered. 'free' is
 * left out of `plan` because there is nothing to check out. The column definition doesn't raise
 * `version`, so each writer that relies on it has to do so itself.
 */
export const checkoutSessions = sqliteTable(
  'checkout_sessions',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    plan: text('plan', { enum: ['pro', 'max'] }).notNull(),
    interval: text('interval', { enum: ['monthly', 'yearly'] }).notNull(),
    provider: text('provider').notNull(),
    providerCheckoutId: text('provider_checkout_id'),
    providerCustomerId: text('provider_customer_id'),
    providerSubscriptionId: text('provider_subscription_id'),
    status: text('status', { enum: ['pending', 'completed', 'abandoned', 'failed'] })
      .notNull()
      .default('pending'),
    version: integer('version').notNull().default(0),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    index('checkout_sessions_user_idx').on(table.userId),
    index('checkout_sessions_provider_checkout_idx').on(table.provider, table.providerCheckoutId),
    index('checkout_sessions_status_idx').on(table.status, table.createdAt),
  ],
);

/**
 * `dedupeKey` is required because SQLite treats nulls as distinct in a unique index, so the
 * nullable `paymentId` couldn't stop duplicates. Recording key 'k1' twice for one provider fails,
 * while another provider may use 'k1' too. No status stands for a period that has simply ended, so
 * 'active' alone doesn't mean current: compare `periodEnd` as well, which the active index
 * supports as its last column.
 */
export const planPeriods = sqliteTable(
  'plan_periods',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    plan: text('plan', { enum: planCodes }).notNull(),
    provider: text('provider').notNull(),
    dedupeKey: text('dedupe_key').notNull(),
    paymentId: text('payment_id'),
    subscriptionId: text('subscription_id'),
    checkoutId: text('checkout_id'),
    periodStart: instant('period_start').notNull(),
    periodEnd: instant('period_end').notNull(),
    status: text('status', { enum: ['active', 'refunded', 'void'] })
      .notNull()
      .default('active'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    uniqueIndex('plan_periods_provider_dedupe_unique').on(table.provider, table.dedupeKey),
    index('plan_periods_active_idx').on(table.userId, table.status, table.periodEnd),
    index('plan_periods_sub_idx').on(table.provider, table.subscriptionId),
  ],
);

/**
 * The ids are plain nullable text without foreign keys, so a problem can be recorded even when its
 * user or payment is unknown. Only `kind`, `provider` and `detail` must be supplied to describe
 * it. The event index isn't unique, so one event can raise several anomalies.
 */
export const billingAnomalies = sqliteTable(
  'billing_anomalies',
  {
    id: text('id').primaryKey(),
    kind: text('kind').notNull(),
    provider: text('provider').notNull(),
    eventId: text('event_id'),
    paymentId: text('payment_id'),
    customerId: text('customer_id'),
    subscriptionId: text('subscription_id'),
    userId: text('user_id'),
    detail: text('detail').notNull(),
    rawPayload: text('raw_payload'),
    status: text('status', { enum: ['open', 'resolved'] })
      .notNull()
      .default('open'),
    resolvedBy: text('resolved_by'),
    createdAt: instant('created_at').notNull(),
    resolvedAt: instant('resolved_at'),
  },
  table => [
    index('billing_anomalies_status_idx').on(table.status, table.createdAt),
    index('billing_anomalies_event_idx').on(table.provider, table.eventId),
  ],
);
