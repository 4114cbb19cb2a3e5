// Rebuilds chat messages from a conversation's stored transcript. The entries are the agent's own and unvalidated:
// anything with an unexpected shape is skipped.
import { fieldAt, isPlainRecord, textOf } from '#base/records.ts';
import { type AgentAnswers, type AgentQuestion, finalTextOf, type TranscriptBlock } from './transcript-blocks.ts';

export type UiMessage = UserUiMessage | AssistantUiMessage;

export interface UserUiMessage {
  readonly id: string;
  readonly role: 'user';
  readonly text: string;
  /** As the service stored them: `id`, `name` and sometimes `mimeType`. */
  readonly attachments?: readonly unknown[];
}

export interface AssistantUiMessage {
  readonly id: string;
  readonly role: 'assistant';
  /**
   * Only the last text block; `blocks` has the full content.
   */
  readonly text: string;
  readonly blocks: readonly TranscriptBlock[];
  /**
   * One item per tool block, in call order. Questions are not included.
   */
  readonly tools: readonly { readonly name: string; readonly isError?: boolean | undefined }[];
  readonly status: 'done';
}

/**
 * Values are `unknown`, so each field has to be checked before use.
 */
export type TranscriptEntry = Readonly<Record<string, unknown>>;

/** Precedes each context section that the service appends to a user's prompt. */
export const PROMPT_CONTEXT_SEPARATOR = '\n\n---\n';
export const RAREZAZ_TARGET_NOTE_OPENER = 'This app targets Kivo Rarezaz';
/**
 * A separator counts as the start of context only if one of these follows it directly. A section
 * with an opener that isn't listed here would show up in the chat as typed text.
 */
export const PROMPT_CONTEXT_OPENERS = [
  'Attached to this message',
  'Style seed for this app',
  "The user's platform language is",
  RAREZAZ_TARGET_NOTE_OPENER,
];
/** The placeholder text of an empty assistant message. */
export const SDK_NO_RESPONSE_PLACEHOLDER = 'No response requested.';

/**
 * Calls of this tool become question blocks instead of tool blocks.
 */
const QUESTION_TOOL = 'AskUserQuestion';

/** The assistant message being built. Consecutive assistant entries are merged into one. */
interface Reply {
  readonly id: string;
  /**
   * Blocks are appended or replaced in place, never removed or moved, because `calls` refers to
   * them by index.
   */
  readonly blocks: TranscriptBlock[];
  /** Block index by tool call id. */
  readonly calls: Map<string, number>;
}

/**
 * Walks the entries once. Assistant entries collect in `reply` until a visible user message or the
 * end of the transcript closes it; tool results and thinking times change the open reply.
 */
export function replayEntries(entries: readonly TranscriptEntry[]): UiMessage[] {
  const messages: UiMessage[] = [];
  let reply: Reply | undefined;
  // Set by a `kivo:user-prompt` entry, for the user entry that follows it.
  let attachments: unknown[] | undefined;
  // Takes the place of the user entry's text, and marks that entry as typed by the user, which
  // exempts it from the hook feedback filter.
  let prompt: string | undefined;

  // Has to run before a user message is pushed, or the reply would land after the message that
  // followed it.
  function finishReply(): void {
    if (reply) messages.push(toMessage(reply));
    reply = undefined;
  }

  for (const entry of entries) {
    if (entry.isVisibleInTranscriptOnly === true || entry.isCompactSummary === true) continue;
    if (entry.type === 'kivo:user-prompt') {
      attachments = Array.isArray(entry.attachments) && entry.attachments.length > 0 ? entry.attachments : undefined;
      prompt = nonEmptyText(entry.text);
    } else if (entry.type === 'kivo:thinking-meta') {
      // Without an open reply there is nothing to time, so the entry has no effect.
      if (reply) setThinkingTimes(reply, entry.durations);
    } else if (entry.type === 'user' && entry.isMeta !== true) {
      const content = getContentBlocks(entry);
      // Comes before the text check, since an entry that holds only tool results is skipped there
      // and leaves the reply open.
      if (reply) for (const block of content) applyToolResult(reply, block);
      const text = content
        .map(block => textOfBlock(block) ?? '')
        .filter(Boolean)
        .join('\n');
      // Skipping here keeps a pending prompt and its attachments for the next user entry that has
      // text.
      if (text === '' || (prompt === undefined && text.startsWith('Stop hook feedback:'))) continue;
      finishReply();
      messages.push({
        id: nonEmptyText(entry.uuid) ?? `synthetic-user-${messages.length}`,
        role: 'user',
        text: prompt ?? stripPromptContext(text),
        ...(attachments && { attachments }),
      });
      // Otherwise the next user entry would repeat this prompt and its attachments.
      attachments = prompt = undefined;
    } else if (entry.type === 'assistant') {
      const content = getContentBlocks(entry);
      // Checked before a reply is created, so a lone placeholder doesn't produce an empty message.
      if (content.length === 1 && textOfBlock(content[0]) === SDK_NO_RESPONSE_PLACEHOLDER) continue;
      // A merged reply keeps the id of its first entry.
      reply ??= {
        id: nonEmptyText(entry.uuid) ?? `synthetic-asst-${messages.length}`,
        blocks: [],
        calls: new Map(),
      };
      for (const block of content) addBlock(reply, block);
    }
  }
  // A transcript may end with a reply that no user message closed.
  finishReply();
  return messages;
}

function toMessage({ id, blocks }: Reply): AssistantUiMessage {
  const tools = blocks
    .filter(block => block.kind === 'tool')
    .map(({ name, isError }) => ({ name, ...(isError && { isError }) }));
  return { id, role: 'assistant', text: finalTextOf(blocks), blocks, tools, status: 'done' };
}

/**
 * Appends at most one block; empty text and unknown types add nothing.
 */
function addBlock({ blocks, calls }: Reply, block: unknown): void {
  const [type, id, input] = [fieldAt(block, 'type'), nonEmptyText(fieldAt(block, 'id')), fieldAt(block, 'input')];
  const text = textOfBlock(block);
  const thinking = nonEmptyText(fieldAt(block, 'thinking'));
  if (text) blocks.push({ kind: 'text', text });
  else if (type === 'thinking' && thinking) blocks.push({ kind: 'thinking', text: thinking });
  else if (type === 'tool_use') {
    // Stored before the push, so the current length is the index that the new block will get. Both
    // branches below push exactly one block.
    if (id !== undefined) calls.set(id, blocks.length);
    const name = nonEmptyText(fieldAt(block, 'name')) ?? 'tool';
    if (name !== QUESTION_TOOL) {
      blocks.push({ kind: 'tool', name: stripToolName(name), input });
      return;
    }
    // A call whose input already has answers counts as answered. Otherwise the question waits for
    // `applyToolResult`.
    const [questions, answers] = [fieldAt(input, 'questions'), fieldAt(input, 'answers')];
    blocks.push({
      kind: 'question',
      questionId: id ?? `q-${blocks.length}`,
      questions: Array.isArray(questions) ? questions : [],
      ...(isPlainRecord(answers) ? { answers: answers as AgentAnswers, status: 'answered' } : { status: 'pending' }),
    });
  }
}

function applyToolResult({ blocks, calls }: Reply, result: unknown): void {
  if (fieldAt(result, 'type') !== 'tool_result') return;
  // A missing or unknown id gives -1, where no block exists, so the result is dropped.
  const index = calls.get(nonEmptyText(fieldAt(result, 'tool_use_id')) ?? '') ?? -1;
  const block = blocks[index];
  const content = fieldAt(result, 'content');
  const failed = fieldAt(result, 'is_error') === true;
  if (block?.kind === 'tool') {
    blocks[index] = { ...block, result: content, ...(failed && { isError: true }) };
  } else if (block?.kind === 'question' && block.status === 'pending' && !failed) {
    // If no answer can be parsed, the question stays pending.
    const answers = parseAskUserQuestionAnswers(toolResultText(content), block.questions);
    if (answers) blocks[index] = { ...block, answers, status: 'answered' };
  }
}

/**
 * Pairs the durations with the reply's thinking blocks by position, starting at the first one on
 * each call. An invalid duration still advances the count: with `[1200, -5, 300]` the second block
 * gets no time and the third gets 300.
 */
function setThinkingTimes({ blocks }: Reply, durations: unknown): void {
  if (!Array.isArray(durations)) return;
  let count = 0;
  for (const [index, block] of blocks.entries()) {
    if (block.kind !== 'thinking') continue;
    const durationMs: unknown = durations[count++];
    if (typeof durationMs === 'number' && Number.isFinite(durationMs) && durationMs >= 0) {
      blocks[index] = { ...block, durationMs };
    }
  }
}

/** What the user typed: the prompt up to the first known context section. */
export function stripPromptContext(text: string): string {
  let at = text.indexOf(PROMPT_CONTEXT_SEPARATOR);
  while (at >= 0) {
    const start = at + PROMPT_CONTEXT_SEPARATOR.length;
    if (PROMPT_CONTEXT_OPENERS.some(opener => text.startsWith(opener, start))) return text.slice(0, at);
    // Moves on by one character because separators can overlap: the closing line break of one can
    // be the first of the next.
    at = text.indexOf(PROMPT_CONTEXT_SEPARATOR, at + 1);
  }
  return text;
}

/** Parses `"question"="answer"` pairs. Answers to known questions may contain quotes. */
export function parseAskUserQuestionAnswers(text: string, questions: readonly AgentQuestion[]): AgentAnswers | null {
  // Sorted by position in the text, so that the start of the next question marks where an answer
  // must end.
  const asked = questions
    .map(entry => {
      const question = nonEmptyText(fieldAt(entry, 'question')) ?? '';
      return { question, at: text.indexOf(`"${question}"="`) };
    })
    .filter(({ question, at }) => question !== '' && at >= 0)
    .sort((a, b) => a.at - b.at);
  const answers = asked.map(({ question, at }, index) => {
    // The four added characters are the quotes around the question, the equals sign and the
    // answer's opening quote. In `"A?"="x", "B?"="y"` the first answer starts at 0 + 2 + 4 = 6 and
    // is cut before 10, which gives `x", `; dropping everything from its last quote leaves `x`.
    const answer = text.slice(at + question.length + '""="'.length, asked[index + 1]?.at);
    const end = answer.lastIndexOf('"');
    return [question, end < 0 ? answer : answer.slice(0, end)] as const;
  });
  if (answers.length > 0) return Object.fromEntries(answers);
  // Used only if no known question was found. Here an answer ends at its first quote.
  const pairs = Array.from(text.matchAll(/"([^"]+)"="([^"]*)"/g), ([, question, answer]) => [question, answer]);
  return pairs.length > 0 ? Object.fromEntries(pairs) : null;
}

/**
 * Content stored as a plain string is wrapped in a text block, so callers handle one shape.
 * Missing or unexpected content gives an empty list.
 */
export function getContentBlocks(entry: TranscriptEntry): readonly unknown[] {
  const content = fieldAt(entry, 'message', 'content');
  if (Array.isArray(content)) return content;
  const text = nonEmptyText(content);
  return text === undefined ? [] : [{ type: 'text', text }];
}

/**
 * Text blocks are joined without a separator, and other blocks add nothing.
 */
export function toolResultText(content: unknown): string {
  if (typeof content === 'string') return content;
  return Array.isArray(content) ? content.map(block => textOfBlock(block) ?? '').join('') : '';
}

/** Strips the MCP server prefix from a tool name. */
export const stripToolName = (name: string): string => name.replace(/^mcp__[^_]+__/, '');

/**
 * Turns empty text into undefined too, so that the `??` fallbacks of the callers apply to it.
 */
const nonEmptyText = (value: unknown): string | undefined => textOf(value) || undefined;

const textOfBlock = (block: unknown): string | undefined =>
  fieldAt(block, 'type') === 'text' ? nonEmptyText(fieldAt(block, 'text')) : undefined;
