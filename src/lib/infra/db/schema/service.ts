// The cloud service's own settings, records and caches.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { instant, json } from './columns.ts';
import { users } from './people.ts';
import { providerPools } from './providers.ts';

/**
 * The key is the primary key, so changing a setting updates its row. `value` can't be null: a
 * setting that isn't set has no row, and readers need their own default.
 */
export const systemSettings = sqliteTable('system_settings', {
  key: text('key').primaryKey(),
  value: json('value').notNull(),
  updatedBy: text('updated_by').references(() => users.id, { onDelete: 'set null' }),
  updatedAt: instant('updated_at').notNull(),
});

/**
 * The date is the primary key, so building a day's report again has to update the row, and should
 * leave `emailedAt` alone to keep the record of sending. The `ph` figures may be null, which tells
 * a missing number from a real zero, while the other counts read 0 when left out. Plans have a
 * column each, so a new plan code needs a new column. Costs are in millionths of a dollar:
 * 1,250,000 is $1.25.
 */
export const dailyReports = sqliteTable('daily_reports', {
  date: text('date').primaryKey(),
  data: json('data').notNull(),
  aiInsight: text('ai_insight'),
  generatedBy: text('generated_by', { enum: ['cron', 'manual'] })
    .notNull()
    .default('cron'),
  emailedAt: instant('emailed_at'),
  createdAt: instant('created_at').notNull(),
  updatedAt: instant('updated_at').notNull(),
  newUsers: integer('new_users').notNull().default(0),
  newApps: integer('new_apps').notNull().default(0),
  publishedApps: integer('published_apps').notNull().default(0),
  totalUsers: integer('total_users').notNull().default(0),
  totalApps: integer('total_apps').notNull().default(0),
  totalPublishedApps: integer('total_published_apps').notNull().default(0),
  usersFree: integer('users_free').notNull().default(0),
  usersPro: integer('users_pro').notNull().default(0),
  usersMax: integer('users_max').notNull().default(0),
  activeUsersD1: integer('active_users_d1').notNull().default(0),
  activeLoggedIn: integer('active_logged_in').notNull().default(0),
  activeStartedSession: integer('active_started_session').notNull().default(0),
  activeSpent: integer('active_spent').notNull().default(0),
  activeApps: integer('active_apps').notNull().default(0),
  runtimeSessions: integer('runtime_sessions').notNull().default(0),
  phVisitorsDau: integer('ph_visitors_dau'),
  phPageviews: integer('ph_pageviews'),
  phSignups: integer('ph_signups'),
  realCostMicroUsd: integer('real_cost_micro_usd').notNull().default(0),
  costBuilderMicroUsd: integer('cost_builder_micro_usd').notNull().default(0),
  costInnerMicroUsd: integer('cost_inner_micro_usd').notNull().default(0),
  costUlvoMicroUsd: integer('cost_ulvo_micro_usd').notNull().default(0),
  creditsSpentMicro: integer('credits_spent_micro').notNull().default(0),
  meteredTurns: integer('metered_turns').notNull().default(0),
  inputTokens: integer('input_tokens').notNull().default(0),
  outputTokens: integer('output_tokens').notNull().default(0),
  cacheReadTokens: integer('cache_read_tokens').notNull().default(0),
  cacheWriteTokens: integer('cache_write_tokens').notNull().default(0),
});

/**
 * A request is matched by hashing its token and looking up the hash, which is unique.
 * `maxRequests` may be null, and comparing `usedRequests` with null in SQL is never true, so that
 * case needs its own branch. The scope index starts with `appId`, so it doesn't help a search by
 * session alone.
 */
export const agentLlmTokens = sqliteTable(
  'agent_llm_tokens',
  {
    id: text('id').primaryKey(),
    tokenHash: text('token_hash').notNull(),
    agentKind: text('agent_kind', { enum: providerPools }).notNull(),
    sessionId: text('session_id').notNull(),
    appId: text('app_id').notNull(),
    agentName: text('agent_name').notNull(),
    providerId: text('provider_id'),
    expiresAt: instant('expires_at').notNull(),
    createdAt: instant('created_at').notNull(),
    maxRequests: integer('max_requests'),
    usedRequests: integer('used_requests').notNull().default(0),
    meterContext: json('meter_context'),
  },
  table => [
    uniqueIndex('agent_llm_tokens_token_unique').on(table.tokenHash),
    index('agent_llm_tokens_expires_idx').on(table.expiresAt),
    index('agent_llm_tokens_scope_idx').on(table.appId, table.sessionId, table.agentKind),
  ],
);

/**
 * `protocol` and `agentKind` are free text here, unlike in `agentProviders`, so a value outside
 * the known lists can still be recorded. The ids may be null for a request that failed before they
 * were known.
 */
export const llmProxyAnomalies = sqliteTable(
  'llm_proxy_anomalies',
  {
    id: text('id').primaryKey(),
    kind: text('kind').notNull(),
    protocol: text('protocol').notNull(),
    providerId: text('provider_id'),
    agentKind: text('agent_kind'),
    appId: text('app_id'),
    sessionId: text('session_id'),
    detail: text('detail').notNull().default(''),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('llm_proxy_anomalies_created_idx').on(table.createdAt),
    index('llm_proxy_anomalies_kind_idx').on(table.kind, table.createdAt),
  ],
);

/**
 * There is no expiry column, so a reader has to judge an entry's age from `createdAt`. That column
 * has no index, so deleting by age scans the table. `results` is required plain text: the caller
 * serializes it, even for a search that found nothing.
 */
export const geocodeCache = sqliteTable('geocode_cache', {
  key: text('key').primaryKey(),
  results: text('results').notNull(),
  provider: text('provider', { enum: ['nominatim', 'custom', 'nominatim-fallback'] }).notNull(),
  createdAt: instant('created_at').notNull(),
});
