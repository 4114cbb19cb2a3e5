// User-written agent skills and tool connections. Credentials are encrypted.
import { index, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { apps } from './apps.ts';
import { belongsTo, flag, instant, json } from './columns.ts';
import { users } from './people.ts';

/**
 * Names are unique per owner, so two owners can each have a skill called 'mail'. `createdBy` is
 * separate from the owner and becomes null when that user is deleted, which leaves the skill in
 * place.
 */
export const tenantSkills = sqliteTable(
  'tenant_skills',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    name: text('name').notNull(),
    displayName: text('display_name'),
    description: text('description').notNull(),
    frontmatter: json('frontmatter').notNull().default({}),
    createdBy: text('created_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    index('tenant_skills_owner_idx').on(table.ownerId),
    uniqueIndex('tenant_skills_owner_name_unique').on(table.ownerId, table.name),
  ],
);

/**
 * There is no id: skill and path together identify a file, so saving a path again must replace its
 * row. `content` is text, so binary data has to be encoded first, and `isBinary` tells the reader
 * to decode it.
 */
export const tenantSkillFiles = sqliteTable(
  'tenant_skill_files',
  {
    skillId: belongsTo('skill_id', () => tenantSkills.id),
    path: text('path').notNull(),
    content: text('content').notNull(),
    isBinary: flag('is_binary').notNull().default(false),
  },
  table => [uniqueIndex('tenant_skill_files_pk').on(table.skillId, table.path)],
);

/**
 * Values are tied to a skill by name, not by id. Renaming the skill 'mail' to 'post' therefore
 * leaves its variables behind under 'mail' unless they are updated too. `lastFour` lets a value be
 * recognized without decrypting it, so it must change along with `ciphertext`.
 */
export const appSkillVariables = sqliteTable(
  'app_skill_variables',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    skillName: text('skill_name').notNull(),
    key: text('key').notNull(),
    ciphertext: text('ciphertext').notNull(),
    lastFour: text('last_four'),
    keyVersion: integer('key_version').notNull().default(1),
    updatedBy: text('updated_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('app_skill_variables_app_skill_key_unique').on(table.appId, table.skillName, table.key),
    index('app_skill_variables_app_skill_idx').on(table.appId, table.skillName),
  ],
);

/**
 * An owner has one row per `mcpSlug`, with a single ciphertext, while `lastFourByKey` can describe
 * several keys. Write both together, or the endings shown won't match the stored credentials.
 */
export const userMcpConfigs = sqliteTable(
  'user_mcp_configs',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    mcpSlug: text('mcp_slug').notNull(),
    label: text('label'),
    ciphertext: text('ciphertext').notNull(),
    lastFourByKey: json('last_four_by_key'),
    keyVersion: integer('key_version').notNull().default(1),
    updatedBy: text('updated_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [uniqueIndex('user_mcp_configs_owner_slug_unique').on(table.ownerId, table.mcpSlug)],
);

/**
 * The owner, app and session ids have no foreign keys, so deleting those rows leaves the tokens in
 * place. The index on `expiresAt` lets old ones be found without a full scan. As in
 * `agentLlmTokens`, a null `maxRequests` needs its own branch.
 */
export const mcpCallTokens = sqliteTable(
  'mcp_call_tokens',
  {
    id: text('id').primaryKey(),
    tokenHash: text('token_hash').notNull(),
    ownerId: text('owner_id').notNull(),
    appId: text('app_id').notNull(),
    sessionId: text('session_id').notNull(),
    agentName: text('agent_name').notNull(),
    conversationTurnId: text('conversation_turn_id'),
    maxRequests: integer('max_requests'),
    usedRequests: integer('used_requests').notNull().default(0),
    expiresAt: instant('expires_at').notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    uniqueIndex('mcp_call_tokens_token_unique').on(table.tokenHash),
    index('mcp_call_tokens_expires_idx').on(table.expiresAt),
    index('mcp_call_tokens_scope_idx').on(table.appId, table.sessionId),
  ],
);

/**
 * The day is part of the key, so a new day starts a new row and nothing has to be reset. The first
 * call of a day should insert a count of 1, since the default is 0, and later calls add to it. All
 * writers must format `dayBucket` alike, or one day splits into two counts.
 */
export const mcpCallCounters = sqliteTable(
  'mcp_call_counters',
  {
    appId: text('app_id').notNull(),
    dayBucket: text('day_bucket').notNull(),
    count: integer('count').notNull().default(0),
  },
  table => [primaryKey({ columns: [table.appId, table.dayBucket] })],
);

/**
 * `userId` has no `onDelete` rule, so with foreign keys enforced SQLite refuses to delete a user
 * whom a remaining row still names there. The id is also the parent of the entries in
 * `skillBuilderSessionEntries`.
 */
export const skillBuilderSessions = sqliteTable(
  'skill_builder_sessions',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    skillId: belongsTo('skill_id', () => tenantSkills.id),
    userId: text('user_id').references(() => users.id),
    name: text('name'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('skill_builder_sessions_skill_idx').on(table.skillId),
    index('skill_builder_sessions_owner_idx').on(table.ownerId),
  ],
);
