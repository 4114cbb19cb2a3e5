/*
 * Draws one chat message as a row of blocks, or as a plain bubble if it comes from the user.
 * `blocksOf` brings older messages into the same block form, so `Block` is the one place that
 * decides how each kind looks. Streaming is passed to the last block only, whereas an error status
 * applies to the whole message. Answers to questions go straight to the caller's handler.
 */
import { memo, type ReactNode } from 'react';
import type { TranscriptBlock } from '#platform/agent/transcript-blocks.ts';
import type { AgentMessage } from '#platform/runtime/state/store.ts';
import { ReplyText } from '../markdown/lazy-markdown.tsx';
import { type AnswerQuestion, QuestionBlock } from './question-block.tsx';
import { HIDDEN_WITHOUT_CONTENT, Speaker } from './speaker.tsx';
import { ThinkingBlock } from './thinking-block.tsx';
import { toolChipLabel, toolChipTitle } from './tool-summary.ts';

interface ChatMessageProps {
  readonly message: AgentMessage;
  /**
   * Without it, questions are shown but can't be answered. Pass the same function on each render,
   * because a new one makes every memoized message render again.
   */
  readonly onAnswerQuestion?: AnswerQuestion | undefined;
}

const BUBBLE = 'max-w-[85%] rounded-lg px-3 py-2 text-sm';

/** One message of an agent chat. Memoized: the store replaces only the message that is streaming. */
export const ChatMessage = memo(function ChatMessage({ message, onAnswerQuestion }: ChatMessageProps): ReactNode {
  const { role, text, status } = message;
  // User text is shown as typed, with its line breaks and without Markdown.
  if (role === 'user') {
    return (
      <div className="relative flex flex-col items-end">
        <Speaker who="user" />
        <div className={`${BUBBLE} whitespace-pre-wrap bg-primary text-primary-foreground`}>{text}</div>
      </div>
    );
  }
  // The list can be empty while a reply is only starting; the "…" bubble fills that gap until the
  // first block arrives.
  const blocks = blocksOf(message);
  return (
    <div className={`relative flex flex-col items-start gap-1.5 ${HIDDEN_WITHOUT_CONTENT}`}>
      <Speaker who="assistant" />
      {blocks.length === 0 && status === 'streaming' && (
        <div className={`${BUBBLE} bg-muted text-muted-foreground`}>…</div>
      )}
      {blocks.map((block, index) => (
        <Block
          // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever appended
          key={index}
          block={block}
          failed={status === 'error'}
          streaming={status === 'streaming' && index === blocks.length - 1}
          onAnswerQuestion={onAnswerQuestion}
        />
      ))}
    </div>
  );
});

/** Messages stored without blocks have only their text and the names of their tools. */
function blocksOf({ blocks, text, tools = [] }: AgentMessage): readonly TranscriptBlock[] {
  // An empty list counts as no blocks, so the text and tools are used then too.
  if (blocks?.length) return blocks;
  // Only the tool's name is known here, so these chips have no input to summarize.
  const toolBlocks = tools.map(({ name, isError }) => ({ kind: 'tool' as const, name, ...(isError && { isError }) }));
  // The text goes before the tools, since their order relative to it isn't stored in these fields.
  // A message with neither gives an empty list.
  return text ? [{ kind: 'text', text }, ...toolBlocks] : toolBlocks;
}

interface BlockProps extends Pick<ChatMessageProps, 'onAnswerQuestion'> {
  readonly block: TranscriptBlock;
  /**
   * Turns each text block of the message into a plain error bubble.
   */
  readonly failed: boolean;
  /**
   * True for the last block alone, as the earlier ones are finished once another has been
   * appended.
   */
  readonly streaming: boolean;
}

const ERROR_COLORS = 'bg-destructive/10 text-destructive';

function Block({ block, failed, streaming, onAnswerQuestion }: BlockProps): ReactNode {
  switch (block.kind) {
    // Failed text is shown literally, so symbols in an error message are not taken for Markdown.
    case 'text':
      return failed ? (
        <div className={`${BUBBLE} whitespace-pre-wrap ${ERROR_COLORS}`}>{block.text}</div>
      ) : (
        // Read aloud when it is complete. Nothing around it is busy, or a question would not be read before its answer.
        <div aria-busy={streaming} className={`${BUBBLE} bg-muted text-foreground`}>
          <ReplyText text={block.text} />
        </div>
      );
    // A stored duration is passed on if there is one; otherwise the block can only show what it
    // measured while streaming.
    case 'thinking':
      return <ThinkingBlock text={block.text} durationMs={block.durationMs} streaming={streaming} />;
    case 'tool':
      return (
        <span
          title={toolChipTitle(block.name, block.input)}
          className={`max-w-full truncate rounded px-1.5 py-0.5 font-mono text-[10px] ${block.isError ? ERROR_COLORS : 'bg-accent text-accent-foreground'}`}
        >
          {toolChipLabel(block.name, block.input)}
        </span>
      );
    case 'question':
      return <QuestionBlock block={block} onAnswer={onAnswerQuestion} />;
    // Blocks of an unknown kind are skipped, and the rest of the message still appears.
    default:
      return null;
  }
}
