// The model providers behind the AI gateway, and what they cost.
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, instant } from './columns.ts';
import { modelTiers } from './credits.ts';
import { users } from './people.ts';

/** Each provider serves one kind of work. */
export const providerPools = [
  'code',
  'inner',
  'session-naming',
  'content-moderation',
  'functional-review',
  'insights',
  'app-generate',
  'app-describe-image',
  'app-generate-image',
] as const;

/**
 * A row serves a single pool, so using one model for two pools takes two rows. `tier` may be null,
 * and in SQL `tier = NULL` matches nothing, so providers without a tier need an `IS NULL` test.
 * Prices default to 0, which makes usage of an unpriced provider come out as free. `pricing` and
 * `effortMap` are plain text columns, so Drizzle returns strings and the caller has to parse them.
 */
export const agentProviders = sqliteTable(
  'agent_providers',
  {
    id: text('id').primaryKey(),
    label: text('label').notNull(),
    baseUrl: text('base_url').notNull().default(''),
    protocol: text('protocol', { enum: ['anthropic', 'openai-chat', 'openai-responses', 'openai-images'] })
      .notNull()
      .default('anthropic'),
    apiKey: text('api_key').notNull(),
    model: text('model').notNull(),
    scope: text('scope', { enum: providerPools }).notNull(),
    tier: text('tier', { enum: modelTiers }),
    enabled: flag('enabled').notNull().default(true),
    weight: integer('weight').notNull().default(1),
    supportsWebSearch: flag('supports_web_search').notNull().default(true),
    autoCompactWindow: integer('auto_compact_window'),
    priceInput: real('price_input').notNull().default(0),
    priceOutput: real('price_output').notNull().default(0),
    priceCacheRead: real('price_cache_read').notNull().default(0),
    priceCacheWrite: real('price_cache_write').notNull().default(0),
    pricing: text('pricing'),
    subscriptionId: text('subscription_id'),
    effortMap: text('effort_map'),
    createdBy: text('created_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    index('agent_providers_scope_idx').on(table.scope),
    index('agent_providers_pool_idx').on(table.scope, table.tier, table.enabled),
  ],
);

/**
 * Binds a session to one provider for each agent kind and tier. `tier` is required here, unlike in
 * `agentProviders`, because null tiers would count as distinct and let the same session have two
 * rows. A provider without a tier therefore has to be stored with the default. `providerId` has no
 * foreign key, so the provider may be gone by the time the row is read.
 */
export const providerSessionAffinity = sqliteTable(
  'provider_session_affinity',
  {
    agentKind: text('agent_kind', { enum: providerPools }).notNull(),
    sessionId: text('session_id').notNull(),
    tier: text('tier').notNull().default(''),
    providerId: text('provider_id').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('provider_session_affinity_pk').on(table.agentKind, table.sessionId, table.tier),
    index('provider_session_affinity_provider_idx').on(table.providerId),
  ],
);

/**
 * Each provider has one row per bucket, which writers add to. `bucketStart` must be cut to the
 * full hour first: calls at 10:05 and 10:20 share the row for 10:00, but uncut times would make
 * two rows. Costs are whole millionths of a dollar, so sums stay exact: $0.0025 is 2500.
 */
export const providerUsageHourly = sqliteTable(
  'provider_usage_hourly',
  {
    providerId: text('provider_id').notNull(),
    bucketStart: instant('bucket_start').notNull(),
    requests: integer('requests').notNull().default(0),
    inputTokens: integer('input_tokens').notNull().default(0),
    outputTokens: integer('output_tokens').notNull().default(0),
    cacheReadTokens: integer('cache_read_tokens').notNull().default(0),
    cacheWriteTokens: integer('cache_write_tokens').notNull().default(0),
    costMicroUsd: integer('cost_micro_usd').notNull().default(0),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('provider_usage_hourly_pk').on(table.providerId, table.bucketStart),
    index('provider_usage_hourly_bucket_idx').on(table.bucketStart),
  ],
);

/**
 * `amount` is in the row's own `currency`, which defaults to 'cny', while the daily table defaults
 * to 'usd'. Code that copies an amount there must set the currency explicitly, or 72 yuan would
 * read as 72 dollars.
 */
export const costSubscriptions = sqliteTable('cost_subscriptions', {
  id: text('id').primaryKey(),
  name: text('name').notNull(),
  description: text('description').notNull().default(''),
  currency: text('currency', { enum: ['usd', 'cny'] })
    .notNull()
    .default('cny'),
  amount: real('amount').notNull().default(0),
  period: text('period', { enum: ['monthly'] })
    .notNull()
    .default('monthly'),
  enabled: flag('enabled').notNull().default(true),
  createdBy: text('created_by').references(() => users.id, { onDelete: 'set null' }),
  createdAt: instant('created_at').notNull(),
  updatedAt: instant('updated_at').notNull(),
});

/**
 * Amount, currency and exchange rate are stored for each day, so a later change to the
 * subscription or the rate leaves past days alone. For example, 72 'cny' at a `cnyPerUsd` of 7.2
 * is 10 dollars, or 10,000,000 in `costMicroUsd`. A day calculated again must update its row,
 * since subscription and day are unique together.
 */
export const costSubscriptionDaily = sqliteTable(
  'cost_subscription_daily',
  {
    subscriptionId: text('subscription_id').notNull(),
    day: instant('day').notNull(),
    costMicroUsd: integer('cost_micro_usd').notNull().default(0),
    amount: real('amount').notNull().default(0),
    currency: text('currency', { enum: ['usd', 'cny'] })
      .notNull()
      .default('usd'),
    cnyPerUsd: real('cny_per_usd').notNull().default(1),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('cost_subscription_daily_pk').on(table.subscriptionId, table.day),
    index('cost_subscription_daily_day_idx').on(table.day),
  ],
);
