/** A question that an agent puts to the user. Agents may add fields of their own. */
export interface AgentQuestion {
  readonly question: string;
  readonly header?: string;
  readonly options?: readonly { readonly label: string; readonly description?: string }[];
  readonly multiSelect?: boolean;
}

/** Question text to answer text. */
export type AgentAnswers = Readonly<Record<string, string>>;

export interface TextBlock {
  readonly kind: 'text';
  readonly text: string;
}

export interface ThinkingBlock {
  readonly kind: 'thinking';
  readonly text: string;
  readonly durationMs?: number;
}

export interface ToolBlock {
  readonly kind: 'tool';
  readonly name: string;
  readonly input?: unknown;
  readonly result?: unknown;
  readonly isError?: true;
}

export interface QuestionBlock {
  readonly kind: 'question';
  readonly questionId: string;
  readonly questions: readonly AgentQuestion[];
  readonly answers?: AgentAnswers;
  readonly status: 'pending' | 'answered';
}

/** The unit in which an assistant message is shown. */
export type TranscriptBlock = TextBlock | ThinkingBlock | ToolBlock | QuestionBlock;

// Each function below folds one streamed event into a message's blocks. Blocks are never changed in place: a list that
// a page already draws stays as it is.
type Blocks = readonly TranscriptBlock[];

export const appendTextBlock = (blocks: Blocks, text: string): Blocks => growLast(blocks, 'text', text);

export const appendThinkingBlock = (blocks: Blocks, text: string): Blocks => growLast(blocks, 'thinking', text);

/** An event carries its whole stretch so far: it replaces the last block that it continues, else starts a new one. */
function growLast(blocks: Blocks, kind: 'text' | 'thinking', text: string): Blocks {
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

/** The text of the last text block: what a message says when only one text can be shown. */
export function finalTextOf(blocks: Blocks): string {
  return blocks.findLast(block => block.kind === 'text')?.text ?? '';
}
