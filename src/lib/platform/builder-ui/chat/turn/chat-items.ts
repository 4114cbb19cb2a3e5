// The messages of the Builder chat, and how they are read from the history that the service replays.
import { z } from 'zod';
import { lenient, lenientList } from '#base/tolerant-schema.ts';
import type { TranscriptBlock } from '#platform/agent/transcript-blocks.ts';
import { BlockSchema, ToolCallSchema } from '#platform/agent/transcript-schema.ts';
import type { UnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';

export type BuilderChatItem = UserChatItem | AssistantChatItem;

export interface UserChatItem {
  readonly id: string;
  readonly role: 'user';
  readonly text: string;
  /** Never empty. */
  readonly attachments?: readonly ChatAttachment[] | undefined;
}

export interface AssistantChatItem {
  readonly id: string;
  readonly role: 'assistant';
  readonly blocks: readonly TranscriptBlock[];
  readonly status: 'streaming' | 'done' | 'error';
  readonly errorMessage?: string;
  /** Why a turn that can be continued has stopped. */
  readonly stopReason?: 'max_turns' | PauseCode;
}

/** Error codes of a turn that was paused rather than failed. */
const PAUSE_CODES = ['parked_timeout', 'wall_clock', 'stall_timeout'] as const;
export type PauseCode = (typeof PAUSE_CODES)[number];

export const pauseCodeOf = (code: string | undefined): PauseCode | undefined => PAUSE_CODES.find(each => each === code);

/** The same message with these blocks, streaming again, without its error or stop reason. */
export const streamingItem = (id: string, blocks: readonly TranscriptBlock[] = []): AssistantChatItem => ({
  id,
  role: 'assistant',
  blocks,
  status: 'streaming',
});

export const isEmptyReply = ({ blocks, status }: AssistantChatItem): boolean =>
  blocks.length === 0 && status !== 'error';

export const promptsOf = (items: readonly BuilderChatItem[]): string[] =>
  items.flatMap(item => (item.role === 'user' ? item.text : []));

/** What the service has recorded since this prompt was sent. Texts such as "Continue building" repeat. */
export function itemsSince(
  history: readonly BuilderChatItem[],
  { earlierPrompts }: UnsentPrompt,
): readonly BuilderChatItem[] {
  const starts = history.flatMap(({ role }, index) => (role === 'user' ? index : []));
  // Once the service has shortened its history, only the last prompt can be told from earlier ones.
  return history.slice(starts.at(starts.length < earlierPrompts ? -1 : earlierPrompts) ?? history.length);
}

const AttachmentSchema = z.object({ id: z.string(), name: z.string(), mimeType: lenient(z.string()) });
export type ChatAttachment = z.infer<typeof AttachmentSchema>;

const MessageSchema = z.object({
  id: z.string(),
  role: z.enum(['user', 'assistant']),
  text: z.string().catch(''),
  attachments: lenientList(AttachmentSchema),
  blocks: lenientList(BlockSchema),
  tools: lenientList(ToolCallSchema),
  status: z.enum(['streaming', 'done', 'error']).catch('done'),
});

/** The chat items for a history replayed by the service. */
export const readChatHistory = (messages: unknown): BuilderChatItem[] =>
  lenientList(MessageSchema).parse(messages).map(normalizeBuilderMessage);

function normalizeBuilderMessage(message: z.infer<typeof MessageSchema>): BuilderChatItem {
  const { id, role, text, attachments, blocks, tools, status } = message;
  if (role === 'user') return { id, role, text, ...(attachments.length > 0 && { attachments }) };
  if (blocks.length > 0) return { id, role, blocks, status };
  // Older messages have only a text and a list of tool names.
  const textBlocks = text === '' ? [] : [{ kind: 'text', text } as const];
  return { id, role, blocks: [...textBlocks, ...tools.map(tool => ({ kind: 'tool', ...tool }) as const)], status };
}
