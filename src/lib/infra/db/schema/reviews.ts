// Results of the reviews run on publishing. These rows outlive the app.
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { instant, json } from './columns.ts';

/**
 * App name, version number and publisher email are copied in, and no column is a foreign key, so
 * deleting the app or the publisher neither removes nor blocks a row. No index is unique, so one
 * version can have several results. `verdict` is required even when the status is 'clean'.
 */
export const moderationEvents = sqliteTable(
  'moderation_events',
  {
    id: text('id').primaryKey(),
    appId: text('app_id').notNull(),
    appName: text('app_name').notNull(),
    versionId: text('version_id').notNull(),
    versionNumber: integer('version_number').notNull(),
    publisherId: text('publisher_id'),
    publisherEmail: text('publisher_email'),
    status: text('status', { enum: ['clean', 'flagged', 'rejected'] }).notNull(),
    verdict: json('verdict').notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('moderation_events_created_idx').on(table.createdAt),
    index('moderation_events_app_idx').on(table.appId, table.createdAt),
  ],
);

/**
 * Shaped like `moderationEvents`, but no grade here stands for a rejection. `review` can't be
 * null, so even an 'unavailable' result has to store some JSON.
 */
export const functionalReviewEvents = sqliteTable(
  'functional_review_events',
  {
    id: text('id').primaryKey(),
    appId: text('app_id').notNull(),
    appName: text('app_name').notNull(),
    versionId: text('version_id').notNull(),
    versionNumber: integer('version_number').notNull(),
    publisherId: text('publisher_id'),
    publisherEmail: text('publisher_email'),
    grade: text('grade', { enum: ['pass', 'advisory', 'unavailable'] }).notNull(),
    review: json('review').notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('functional_review_events_created_idx').on(table.createdAt),
    index('functional_review_events_app_idx').on(table.appId, table.createdAt),
  ],
);
