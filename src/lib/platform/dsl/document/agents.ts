import { z } from 'zod';
import { OperationName } from '../primitives/strings.ts';

/** The default number of model turns per invocation. */
export const AGENT_MAX_TURNS_DEFAULT = 10;
/** The upper limit of model turns per invocation. */
export const AGENT_MAX_TURNS_CAP = 50;

export const AgentSchema = z.object({
  /** "main": the invocations of a session share one conversation; "sub": each stands alone. */
  mode: z.enum(['main', 'sub']),
  persona: z.string().optional(),
  thinking: z.boolean().optional(),
  web: z.boolean().optional(),
  maxTurns: z.int().min(1).optional(),
  allowedOperations: z.array(OperationName).optional(),
  allowedSkills: z.array(z.string()).optional(),
  /** A bare id grants all tools of that server, a record only the named ones. */
  allowedMcpServers: z
    .array(z.union([z.string(), z.object({ slug: z.string(), tools: z.array(z.string()).optional() })]))
    .optional(),
  contextProviders: z
    .array(z.object({ type: z.string(), ref: z.string().optional(), count: z.number().optional() }))
    .optional(),
});
export type Agent = z.infer<typeof AgentSchema>;
