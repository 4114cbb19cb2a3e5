import {
  appendTextBlock,
  appendThinkingBlock,
  appendToolBlock,
  finalTextOf,
  markLastToolError,
  type TranscriptBlock,
} from '#platform/agent/transcript-blocks.ts';
import type { AgentMessage, AgentTool } from '../state/store.ts';
import type { AgentStreamEvent } from '../transport/transport.ts';

/** The accumulated output of an agent's turn. */
export interface AgentReply {
  readonly finalText: string;
  readonly blocks: readonly TranscriptBlock[];
  readonly tools: readonly AgentTool[];
  /** Write target to value, from the last event that bound any. */
  readonly bindingUpdates?: Readonly<Record<string, unknown>>;
  readonly error?: string;
  readonly errorCode?: string | undefined;
}

export const NO_REPLY: AgentReply = { finalText: '', blocks: [], tools: [] };

/** Reduces one event into the reply. Arrays that the event doesn't touch keep their identity. */
export function foldAgentEvent(reply: AgentReply, event: AgentStreamEvent): AgentReply {
  const { blocks, tools } = reply;
  switch (event.type) {
    case 'assistant-text':
      return { ...reply, finalText: event.text, blocks: appendTextBlock(blocks, event.text) };
    case 'thinking':
      return { ...reply, blocks: appendThinkingBlock(blocks, event.text) };
    case 'tool-use':
      return { ...reply, tools: [...tools, { name: event.name }], blocks: appendToolBlock(blocks, event) };
    case 'tool-result': {
      const last = tools.at(-1);
      if (event.is_error !== true || !last) return reply;
      return { ...reply, tools: tools.with(-1, { ...last, isError: true }), blocks: markLastToolError(blocks) };
    }
    case 'result':
      return event.text ? { ...reply, finalText: event.text } : reply;
    case 'binding':
      return { ...reply, bindingUpdates: event.updates };
    case 'error':
      return { ...reply, error: event.message, errorCode: event.code };
    default:
      return reply;
  }
}

/** Whether the reply has more than the text with which it was stored. */
export function continuesAfter({ blocks }: AgentReply, stored: string): boolean {
  const text = blocks.map(block => (block.kind === 'text' ? block.text : '…')).join('\n');
  return stored === '' || (text.includes(stored) && !text.endsWith(stored));
}

/** The final fields of a finished turn's assistant message. Its blocks end with the final text and the error. */
export function finishedMessage({ finalText, blocks: streamed, tools, error }: AgentReply): Partial<AgentMessage> {
  const errorText = error === undefined ? '' : `Error: ${error}`;
  const blocks = withText(withText(streamed, finalText), errorText);
  return {
    text: finalText || finalTextOf(streamed) || errorText,
    blocks: blocks.length > 0 ? blocks : undefined,
    tools: tools.length > 0 ? tools : undefined,
    status: error === undefined ? 'done' : 'error',
  };
}

/** Adds a text unless a block contains it. */
function withText(blocks: readonly TranscriptBlock[], text: string): readonly TranscriptBlock[] {
  const isShown = blocks.some(block => block.kind === 'text' && block.text.includes(text.trim()));
  return isShown ? blocks : appendTextBlock(blocks, text);
}
