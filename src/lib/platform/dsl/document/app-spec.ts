import { z } from 'zod';
import { type NodeOf, PageSchema } from '../components/catalog.ts';
import { AppAccessSchema } from './access-schema.ts';
import { AgentSchema } from './agents.ts';
import { AppMetaSchema } from './app-meta.ts';
import { DataSchema } from './data.ts';
import { exceedingField } from './document-limits.ts';
import { AppOperationSpecSchema } from './operations.ts';
import { ScheduleSchema } from './schedules.ts';
import { SessionSchema } from './session.ts';
import { SpecValidationError } from './spec-validation-error.ts';

export type PageNode = NodeOf<'Page'>;

const Envelope = z
  .object({
    version: z.literal('0.1'),
    meta: AppMetaSchema,
    data: DataSchema.optional(),
    agents: z.record(z.string(), AgentSchema).optional(),
    session: SessionSchema.optional(),
    /** By page key; a `navigate` action names one. */
    pages: z.record(z.string(), PageSchema),
    /** App-authored operations. */
    operations: z.record(z.string(), AppOperationSpecSchema).optional(),
    schedules: z.array(ScheduleSchema).optional(),
    access: AppAccessSchema.optional(),
  })
  .refine(spec => spec.agents?.main === undefined || spec.agents.main.mode === 'main', {
    path: ['agents', 'main', 'mode'],
    error:
      "agents.main must have mode='main' — the name 'main' is reserved for the stateful primary agent. " +
      "Rename this entry to something like 'assistant' or set mode to 'main'.",
  });

/** The one document that describes an app. */
export type AppSpec = z.infer<typeof Envelope>;

export type SpecParseResult = { success: true; data: AppSpec } | { success: false; error: SpecValidationError };

const refused = (document: unknown, issues: readonly z.core.$ZodIssue[]): SpecParseResult => ({
  success: false,
  error: new SpecValidationError(issues, document),
});

/**
 * Zod copies the issues of an invalid value, with their paths, at every level above it. For a hostile document, that
 * would block the host for a minute and use up its heap. So beyond these limits, only the first issue is listed.
 */
const LISTING_LIMITS = { values: 20_000, levels: 40 };
const FIRST_ISSUE: z.core.ParseContextInternal<z.core.$ZodIssue> = { abortEarly: true };

/** Validates a whole document. The parsed one holds only what is declared, defaults included. */
export const AppSpecSchema = {
  /** The schema of each top-level field, in order. */
  fields: Envelope.shape,

  safeParse(value: unknown): SpecParseResult {
    const field = exceedingField(value);
    if (field !== undefined) return refused(value, [{ code: 'custom', path: [field], message: 'Nested too deeply' }]);
    try {
      let result = Envelope.safeParse(value, FIRST_ISSUE);
      if (!result.success && exceedingField(value, LISTING_LIMITS) === undefined) result = Envelope.safeParse(value);
      return result.success ? result : refused(value, result.error.issues);
    } catch (error) {
      // Zod passes the issues of a list as arguments of one call, which fails if there are more than 100,000.
      if (!(error instanceof RangeError)) throw error;
      return refused(value, [{ code: 'custom', path: [], message: 'Too many invalid values' }]);
    }
  },

  /** Throws a `SpecValidationError`. */
  parse(value: unknown): AppSpec {
    const result = AppSpecSchema.safeParse(value);
    if (result.success) return result.data;
    throw result.error;
  },
};
