import { z } from 'zod';
import { FreeMap } from '../primitives/schema-parts.ts';
import { OperationName } from '../primitives/strings.ts';

/** One collection of rows that the app stores. */
export const CollectionSchema = z.object({
  schema: z
    .record(z.string(), z.string())
    .describe(
      'Field names and types, such as "string", "number", "boolean", "date". Rows are not checked against them.',
    ),
  indexed: z.array(z.string()).optional().describe('Fields by which many rows are searched or sorted.'),
  unique: z.array(z.string()).optional().describe('Fields of which no two rows may have the same value.'),
  seed: z.array(FreeMap).optional().describe('The first rows.'),
  scope: z.enum(['app', 'user']).optional().describe('"user" gives everybody rows of their own. Default: "app".'),
  writes: z
    .enum(['all', 'owner'])
    .optional()
    .describe("Who may change the rows; the owner is the app's. Default: all."),
});
export type Collection = z.infer<typeof CollectionSchema>;

/** A named read that an operation answers, for expressions under `query.<name>`. */
export const QuerySpecSchema = z.object({
  operation: OperationName,
  params: FreeMap.optional().describe(
    'May read `state`, `now` and `runtime`. A missing value in `where` lets all rows pass. For a Select, whose placeholder ' +
      'stores "", write `"status": "{{ state.status || undefined }}"`.',
  ),
  refresh: z
    .enum(['auto', 'manual'])
    .optional()
    .describe(
      '"auto" runs it again after every operation except `platform.db.query` and `platform.db.aggregate`, "manual" only by `query.refresh`. Default: "auto".',
    ),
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
