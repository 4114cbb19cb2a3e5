import { z } from 'zod';
import { FreeMap } from '../primitives/schema-parts.ts';

/** An operation that the app's author wrote. */
export const AppOperationSpecSchema = z.object({
  description: z.string(),
  /** Only operations that read are offered to agents; absent counts as "write". */
  effect: z.enum(['read', 'write']).optional(),
  /** Parameter name to type text, such as "string" or, for an optional one, "string?". */
  paramsSchema: z.record(z.string(), z.string()).default({}),
  outputSchema: FreeMap.optional(),
  /** The source of an async function of `(params, ctx)`. */
  body: z.string(),
  enabled: z.boolean().default(true),
});
export type AppOperationSpec = z.infer<typeof AppOperationSpecSchema>;
