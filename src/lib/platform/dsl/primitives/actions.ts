import { z } from 'zod';
import { FreeMap } from './schema-parts.ts';

/** A scalar. A string may hold `{{ }}` templates, resolved where the value is used. */
export const Expression = z.union([z.string(), z.number(), z.boolean(), z.null()], {
  error: ({ input }) =>
    typeof input === 'object' ? 'write an object or a list as an expression, such as "{{ {a: 1} }}"' : undefined,
});
export type Expression = z.infer<typeof Expression>;

export const StateSet = z.object({
  type: z.literal('state.set'),
  target: z.string(),
  value: Expression,
});
export type StateSet = z.infer<typeof StateSet>;

export const Assign = z.object({
  type: z.literal('assign'),
  target: z.string().min(1),
  value: Expression,
});
export type Assign = z.infer<typeof Assign>;

export const UiToast = z.object({
  type: z.literal('ui.toast'),
  message: Expression,
  variant: z.enum(['info', 'success', 'error']).optional(),
});
export type UiToast = z.infer<typeof UiToast>;

export const Navigate = z.object({
  type: z.literal('navigate'),
  to: z
    .string()
    .describe(
      'Where to go: the key of one of the pages; "asset:" and the name of an app asset to download it, ' +
        'optionally followed by "?filename=" and the name to save it under; or an http(s) URL or a path ' +
        'beginning with "/" to leave the app. A bare file name leads nowhere.',
    ),
});
export type Navigate = z.infer<typeof Navigate>;

export const OperationCall = z.object({
  type: z.literal('operation.call'),
  operation: z.string(),
  params: FreeMap.optional(),
  writeTo: z.string().optional(),
  streamTo: z.string().optional(),
  onError: z.enum(['toast', 'silent', 'envelope']).optional(),
});
export type OperationCall = z.infer<typeof OperationCall>;

export const AgentInvoke = z.object({
  type: z.literal('agent.invoke'),
  agent: z.string(),
  prompt: z.string(),
  allowedOperations: z.array(z.string()).optional(),
  outputSchema: FreeMap,
  binding: z.record(z.string(), z.string()).optional(),
  locale: z.string().optional(),
  concurrency: z.enum(['serial-reject', 'parallel']).optional(),
});
export type AgentInvoke = z.infer<typeof AgentInvoke>;

export const QueryRefresh = z.object({
  type: z.literal('query.refresh'),
  query: z.string().optional(),
});
export type QueryRefresh = z.infer<typeof QueryRefresh>;

/** Placeholder that the tolerant loader puts in place of an unsupported action. Never authored. */
export const UnsupportedAction = z.object({
  type: z.literal('__unsupported'),
  originalType: z.string(),
});
export type UnsupportedAction = z.infer<typeof UnsupportedAction>;

/**
 * One step of an action chain. Every action slot must use this exact schema (or `ActionList`): the document walk finds
 * slots by identity, and `.describe()` or `.refine()` would create a new schema.
 */
export const Action = z.discriminatedUnion('type', [
  StateSet,
  Assign,
  UiToast,
  Navigate,
  OperationCall,
  AgentInvoke,
  QueryRefresh,
  UnsupportedAction,
]);
export type Action = z.infer<typeof Action>;

export const ActionList = z.array(Action);
export type ActionList = Action[];

/** The kinds that a document may author, in the order in which hosts advertise them. */
export const AUTHORABLE_ACTION_KINDS = [
  'state.set',
  'assign',
  'ui.toast',
  'navigate',
  'operation.call',
  'agent.invoke',
  'query.refresh',
] as const satisfies readonly Action['type'][];
