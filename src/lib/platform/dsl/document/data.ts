import { z } from 'zod';
import { FreeMap } from '../primitives/schema-parts.ts';

/** One collection of rows that the app stores. */
export const CollectionSchema = z.object({
  /** Field name to type name, both free text. */
  schema: z.record(z.string(), z.string()),
  indexed: z.array(z.string()).optional(),
  unique: z.array(z.string()).optional(),
  seed: z.array(FreeMap).optional(),
  /** "user" gives each viewer a private partition; absent means "app", one pool for all. */
  scope: z.enum(['app', 'user']).optional(),
  /** Who may write to a shared collection; absent means "all". */
  writes: z.enum(['all', 'owner']).optional(),
});
export type Collection = z.infer<typeof CollectionSchema>;

/** A named read that an operation answers, for expressions under `query.<name>`. */
export const QuerySpecSchema = z.object({
  operation: z.string(),
  params: FreeMap.optional(),
  /** "manual": fetched again only by a `query.refresh` action; absent means "auto". */
  refresh: z.enum(['auto', 'manual']).optional(),
  description: z.string().optional(),
});
export type QuerySpec = z.infer<typeof QuerySpecSchema>;

export const DataSchema = z.object({
  collections: z.record(z.string(), CollectionSchema).optional(),
  queries: z.record(z.string(), QuerySpecSchema).optional(),
});
export type AppData = z.infer<typeof DataSchema>;

/** Set by the platform when a signed-in user writes a row; never part of the app's own data. */
const ROW_AUDIT_KEYS: readonly string[] = ['_createdBy', '_updatedBy'];
export const isRowAuditKey = (key: string): boolean => ROW_AUDIT_KEYS.includes(key);

/** All fields that the platform adds to the rows that it returns. */
export const PLATFORM_ROW_KEYS: ReadonlySet<string> = new Set(['_id', '_version', '_owner', ...ROW_AUDIT_KEYS]);
