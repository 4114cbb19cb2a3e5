/** A question that an agent asks the user. Agents may add fields. */
export interface AgentQuestion {
  readonly question: string;
  readonly header?: string | undefined;
  readonly options?: readonly { readonly label: string; readonly description?: string | undefined }[];
  readonly multiSelect?: boolean | undefined;
}

/** Answers keyed by question text. */
export type AgentAnswers = Readonly<Record<string, string>>;

export interface TextBlock {
  readonly kind: 'text';
  readonly text: string;
}

export interface ThinkingBlock {
  readonly kind: 'thinking';
  readonly text: string;
  readonly durationMs?: number | undefined;
}

export interface ToolBlock {
  readonly kind: 'tool';
  readonly name: string;
  readonly input?: unknown;
  readonly result?: unknown;
  readonly isError?: true | undefined;
}

export interface QuestionBlock {
  readonly kind: 'question';
  readonly questionId: string;
  readonly questions: readonly AgentQuestion[];
  readonly answers?: AgentAnswers | undefined;
  readonly status: 'pending' | 'answered';
}

/** One rendered section of an assistant message. */
export type TranscriptBlock = TextBlock | ThinkingBlock | ToolBlock | QuestionBlock;

// Each function below applies one streamed event to a message's blocks. Updates are immutable, so React can compare
// blocks by identity.
type Blocks = readonly TranscriptBlock[];

export const appendTextBlock = (blocks: Blocks, text: string): Blocks => extendLastBlock(blocks, 'text', text);

export const appendThinkingBlock = (blocks: Blocks, text: string): Blocks => extendLastBlock(blocks, 'thinking', text);

/** Events carry cumulative text: one that extends the last block replaces it, any other starts a new block. */
function extendLastBlock(blocks: Blocks, kind: 'text' | 'thinking', text: string): Blocks {
  if (text === '') return blocks;
  const last = blocks.at(-1);
  if (last?.kind === kind && text.startsWith(last.text)) return [...blocks.slice(0, -1), { ...last, text }];
  return [...blocks, { kind, text }];
}

export function appendToolBlock(blocks: Blocks, { name, input }: { name: string; input?: unknown }): Blocks {
  return [...blocks, { kind: 'tool', name, input }];
}

export const markLastToolError = (blocks: Blocks): Blocks => patchLastTool(blocks, { isError: true });

export function setLastToolResult(blocks: Blocks, result: unknown, failed: boolean): Blocks {
  return patchLastTool(blocks, { result, ...(failed && { isError: true }) });
}

function patchLastTool(blocks: Blocks, patch: Partial<ToolBlock>): Blocks {
  const index = blocks.findLastIndex(block => block.kind === 'tool');
  return index < 0 ? blocks : blocks.with(index, { ...(blocks[index] as ToolBlock), ...patch });
}

export function appendQuestionBlock(
  blocks: Blocks,
  { questionId, questions }: Pick<QuestionBlock, 'questionId' | 'questions'>,
): Blocks {
  return [...blocks, { kind: 'question', questionId, questions, status: 'pending' }];
}

export function answerQuestionBlock(blocks: Blocks, questionId: string, answers: AgentAnswers): Blocks {
  return blocks.map(block =>
    block.kind === 'question' && block.questionId === questionId ? { ...block, answers, status: 'answered' } : block,
  );
}

/** The text of the last text block, for places that show only one text per message. */
export function finalTextOf(blocks: Blocks): string {
  return blocks.findLast(block => block.kind === 'text')?.text ?? '';
}
