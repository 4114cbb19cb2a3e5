// Schemas of chat messages that the service has replayed.
import { z } from 'zod';
import { lenient, lenientList } from '#base/tolerant-schema.ts';
import type { UiMessage } from './transcript-replay.ts';

export const QuestionsSchema = lenientList(
  z.object({
    question: z.string(),
    header: lenient(z.string()),
    options: lenientList(z.object({ label: z.string(), description: lenient(z.string()) })),
    multiSelect: lenient(z.boolean()),
  }),
);

export const AnswersSchema = z.record(z.string(), z.coerce.string());

export const ToolCallSchema = z.object({
  name: z.string(),
  input: z.unknown().optional(),
  result: z.unknown().optional(),
  isError: lenient(z.literal(true)),
});

export const BlockSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('text'), text: z.string() }),
  z.object({ kind: z.literal('thinking'), text: z.string(), durationMs: lenient(z.number()) }),
  ToolCallSchema.extend({ kind: z.literal('tool') }),
  z.object({
    kind: z.literal('question'),
    questionId: z.string(),
    questions: QuestionsSchema,
    answers: lenient(AnswersSchema),
    status: z.enum(['pending', 'answered']),
  }),
]);

export const UiMessageSchema: z.ZodType<UiMessage> = z.discriminatedUnion('role', [
  z.object({ id: z.string(), role: z.literal('user'), text: z.string(), attachments: lenientList(z.unknown()) }),
  z.object({
    id: z.string(),
    role: z.literal('assistant'),
    text: z.string(),
    blocks: lenientList(BlockSchema),
    tools: lenientList(ToolCallSchema.pick({ name: true, isError: true })),
    status: z.literal('done').catch('done'),
  }),
]);
