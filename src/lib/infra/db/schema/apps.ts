// Apps, versions and sessions. They reference each other, so they share a file.

import { type AnySQLiteColumn, index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { APP_CATEGORIES } from '#platform/dsl/app-categories.ts';
import { belongsTo, flag, instant, json } from './columns.ts';
import { users } from './people.ts';

/**
 * The tables in this file refer to each other in a circle. The arrow functions delay the lookup
 * until all are defined, and the `AnySQLiteColumn` return type keeps TypeScript from inferring the
 * types in a circle. A version requires its app, so the app is inserted first and
 * `publishedVersionId` is set afterwards. Deleting that version clears the column, and forks
 * likewise survive their origin. `createdBy` has no delete action, so a user can't be deleted
 * while an app of somebody else names them there. The moderated, reviewed and SEO version ids are
 * plain text and keep their value after the version is gone.
 */
export const apps = sqliteTable(
  'apps',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    slug: text('slug').notNull(),
    slugClaimedAt: instant('slug_claimed_at'),
    name: text('name').notNull(),
    description: text('description'),
    iconEmoji: text('icon_emoji'),
    iconPath: text('icon_path'),
    iconMime: text('icon_mime'),
    iconUpdatedAt: instant('icon_updated_at'),
    visibility: text('visibility', { enum: ['private', 'public'] })
      .notNull()
      .default('private'),
    creatorPaysCredits: flag('creator_pays_credits').notNull().default(false),
    isOpenSource: flag('is_open_source').notNull().default(false),
    category: text('category', { enum: APP_CATEGORIES }),
    spec: json('spec').notNull(),
    publishedVersionId: text('published_version_id').references((): AnySQLiteColumn => appVersions.id, {
      onDelete: 'set null',
    }),
    publishedAt: instant('published_at'),
    hasPerUserData: flag('has_per_user_data'),
    viewCount: integer('view_count').notNull().default(0),
    forkedFromAppId: text('forked_from_app_id').references((): AnySQLiteColumn => apps.id, { onDelete: 'set null' }),
    forkedFromVersionId: text('forked_from_version_id').references((): AnySQLiteColumn => appVersions.id, {
      onDelete: 'set null',
    }),
    forkCount: integer('fork_count').notNull().default(0),
    galleryApprovedAt: instant('gallery_approved_at'),
    galleryApprovedBy: text('gallery_approved_by').references(() => users.id, { onDelete: 'set null' }),
    galleryFeaturedAt: instant('gallery_featured_at'),
    moderationStatus: text('moderation_status', { enum: ['pending', 'clean', 'flagged', 'rejected'] }),
    moderationVerdict: json('moderation_verdict'),
    moderatedAt: instant('moderated_at'),
    moderatedVersionId: text('moderated_version_id'),
    functionalReview: json('functional_review'),
    functionalReviewedAt: instant('functional_reviewed_at'),
    functionalReviewedVersionId: text('functional_reviewed_version_id'),
    seoContent: json('seo_content'),
    seoContentGeneratedAt: instant('seo_content_generated_at'),
    seoContentVersionId: text('seo_content_version_id'),
    createdBy: text('created_by').references(() => users.id),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    index('apps_owner_idx').on(table.ownerId),
    uniqueIndex('apps_owner_slug_unique').on(table.ownerId, table.slug),
    index('apps_forked_from_idx').on(table.forkedFromAppId),
    index('apps_gallery_approved_idx').on(table.galleryApprovedAt),
    index('apps_moderation_status_idx').on(table.moderationStatus, table.moderatedAt),
  ],
);

/**
 * A version keeps its own `spec`, separate from the one in `apps`. The index on the version number
 * isn't unique, so whoever adds a version must pick an unused number. An environment spec can't be
 * deleted while a version uses it, because of `restrict`, but a deleted builder session only
 * clears its column. `rollbackFromVersionId` has no foreign key and may name a version that no
 * longer exists.
 */
export const appVersions = sqliteTable(
  'app_versions',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', (): AnySQLiteColumn => apps.id),
    versionNumber: integer('version_number').notNull(),
    spec: json('spec').notNull(),
    envSpecId: text('env_spec_id').references((): AnySQLiteColumn => envSpecs.id, { onDelete: 'restrict' }),
    source: text('source', {
      enum: ['initial', 'builder', 'rollback', 'theme', 'settings', 'ulvo', 'branch'],
    }).notNull(),
    label: text('label'),
    builderSessionId: text('builder_session_id').references((): AnySQLiteColumn => sessions.id, {
      onDelete: 'set null',
    }),
    rollbackFromVersionId: text('rollback_from_version_id'),
    assetManifest: json('asset_manifest').notNull().default({}),
    createdAt: instant('created_at').notNull(),
  },
  table => [index('app_versions_app_idx').on(table.appId, table.versionNumber)],
);

/**
 * Within an app, a hash can occur once, so versions with the same environment share a row, and a
 * writer should look for the hash before inserting. Two apps can each have a row with the same
 * hash. The database doesn't compute `specHash`, so it is up to the writer to keep it in line with
 * the content. `network`, `mounts` and `limits` have no default and must be given.
 */
export const envSpecs = sqliteTable(
  'env_specs',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', (): AnySQLiteColumn => apps.id),
    baseKey: text('base_key').notNull(),
    baseDigest: text('base_digest').notNull(),
    setup: text('setup').notNull().default(''),
    specHash: text('spec_hash').notNull(),
    network: json('network').notNull(),
    binaryAllowlist: json('binary_allowlist').notNull().default([]),
    mounts: json('mounts').notNull(),
    limits: json('limits').notNull(),
    lifecycle: json('lifecycle').notNull().default({ startOnAppOpen: false }),
    secretsRefs: json('secrets_refs').notNull().default([]),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    index('env_specs_app_idx').on(table.appId),
    uniqueIndex('env_specs_app_hash_unique').on(table.appId, table.specHash),
  ],
);

/**
 * `ownerId` and `userId` are separate, and deletion treats them differently: sessions go with
 * their owner, but a user who is named in `userId` of a session owned by somebody else can't be
 * deleted until that session is gone or the column is cleared. `userId` and `guestId` may both be
 * null, and no constraint demands exactly one. Each has its own index after app and kind. A
 * session counts as `runtime` unless the insert names another kind, so builder and preview
 * sessions must set it.
 */
export const sessions = sqliteTable(
  'sessions',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', (): AnySQLiteColumn => apps.id),
    userId: text('user_id').references(() => users.id),
    guestId: text('guest_id'),
    kind: text('kind', { enum: ['runtime', 'builder', 'preview', 'skill-builder', 'ulvo', 'device'] })
      .notNull()
      .default('runtime'),
    name: text('name'),
    nameLocked: flag('name_locked').notNull().default(false),
    state: json('state').notNull().default({}),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('sessions_app_idx').on(table.appId),
    index('sessions_app_kind_idx').on(table.appId, table.kind),
    index('sessions_app_kind_user_idx').on(table.appId, table.kind, table.userId),
    index('sessions_app_kind_guest_idx').on(table.appId, table.kind, table.guestId),
  ],
);
