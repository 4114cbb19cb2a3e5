import { type SQL, sql } from 'drizzle-orm';
import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core';
import { apps } from '#infra/db/schema.ts';

/** The `meta` member of a stored document, as JSON text, read without parsing the rest. */
export const metaJsonExpr = (specColumn: AnySQLiteColumn): SQL<string> => sql`json_extract(${specColumn}, '$.meta')`;

/** 1 when the document declares agents, else 0. */
export const hasAgentExpr: SQL<number> = sql`json_type(${apps.spec}, '$.agents') IS NOT NULL`;

/** The columns that an app list shows. */
export const appListSelect = {
  id: apps.id,
  slug: apps.slug,
  name: apps.name,
  metaJson: metaJsonExpr(apps.spec),
  description: apps.description,
  visibility: apps.visibility,
  category: apps.category,
  iconEmoji: apps.iconEmoji,
  iconPath: apps.iconPath,
  iconUpdatedAt: apps.iconUpdatedAt,
  viewCount: apps.viewCount,
  forkCount: apps.forkCount,
  publishedVersionId: apps.publishedVersionId,
  hasAgent: hasAgentExpr,
  ownerId: apps.ownerId,
  updatedAt: apps.updatedAt,
  createdAt: apps.createdAt,
};
