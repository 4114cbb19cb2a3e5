// The data of apps. Each collection's rows live in a separate table that is created on first use.
import { index, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { apps } from './apps.ts';
import { belongsTo, instant, json } from './columns.ts';
import { users } from './people.ts';

/**
 * Names are unique within an app, so two apps can both have a collection with the same name.
 * `scope` and `writes` have no default, and readers must handle null. The type given to
 * `schemaJson` is checked by TypeScript only; nothing validates the stored JSON when it is read.
 */
export const collections = sqliteTable(
  'collections',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    name: text('name').notNull(),
    /** `sampleRows`: how many rows came with the app, when they were last inserted. */
    schemaJson: json('schema').$type<{ readonly sampleRows?: number }>().notNull(),
    scope: text('scope', { enum: ['app', 'user'] }),
    writes: text('writes', { enum: ['all', 'owner'] }),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('collections_app_idx').on(table.appId),
    index('collections_owner_idx').on(table.ownerId),
    uniqueIndex('collections_app_name_unique').on(table.appId, table.name),
  ],
);

/**
 * The owner and app are stored again beside the collection. No constraint compares them with those
 * of the collection, so the writer has to keep them equal. `version` starts at 0 and changes only
 * when an update sets it.
 */
export const rows = sqliteTable(
  'rows',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    collectionId: belongsTo('collection_id', () => collections.id),
    data: json('data').notNull(),
    version: integer('version').notNull().default(0),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [index('rows_collection_idx').on(table.collectionId), index('rows_owner_idx').on(table.ownerId)],
);

/**
 * The app id is the primary key, so an app is assigned to one shard at a time, and moving it means
 * updating this row. `shardId` refers to no table.
 */
export const appShards = sqliteTable('app_shards', {
  appId: text('app_id')
    .primaryKey()
    .references(() => apps.id, { onDelete: 'cascade' }),
  shardId: text('shard_id').notNull(),
  assignedAt: instant('assigned_at').notNull(),
});

/**
 * `deletedAt` and `supersededAt` mark a file but keep its row, so queries for current files must
 * exclude both. The name index isn't unique for that reason among others: a replaced file and its
 * successor can share app, scope and name. A cascade from the app or owner deletes only the row,
 * not what `path` and `thumbPath` point to.
 */
export const files = sqliteTable(
  'files',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    name: text('name').notNull(),
    mimeType: text('mime_type'),
    size: integer('size').notNull(),
    path: text('path').notNull(),
    scope: text('scope', { enum: ['legacy', 'app-asset', 'builder-asset', 'skill-asset'] })
      .notNull()
      .default('legacy'),
    label: text('label'),
    description: text('description'),
    deletedAt: instant('deleted_at'),
    supersededAt: instant('superseded_at'),
    supersededBy: text('superseded_by'),
    thumbPath: text('thumb_path'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('files_app_idx').on(table.appId),
    index('files_owner_idx').on(table.ownerId),
    index('files_app_scope_idx').on(table.appId, table.scope),
    index('files_app_scope_name_idx').on(table.appId, table.scope, table.name),
  ],
);

/**
 * One row per user and app, so using an app again has to update `lastUsedAt` through an upsert.
 * The index gives the apps of a user by recency, while the primary key finds a single pair.
 */
export const appUsage = sqliteTable(
  'app_usage',
  {
    userId: belongsTo('user_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    lastUsedAt: instant('last_used_at').notNull(),
  },
  table => [
    primaryKey({ columns: [table.userId, table.appId] }),
    index('app_usage_user_recency_idx').on(table.userId, table.lastUsedAt),
  ],
);
