// Maps Chat Completions replies, whole or streamed, to Anthropic messages.
import { isPlainRecord, recordOf, recordsOf, textOf } from '#base/records.ts';
import {
  type AnthropicMessage,
  type ContentBlock,
  failureMessage,
  type Json,
  parseToolArguments,
  type StopReason,
  toAnthropicMessage,
} from './anthropic.ts';
import type { BlockWriter } from './block-writer.ts';
import { createSseTranslator, type SseStreamMachine, type TranslationOptions } from './sse-translator.ts';

const STOP_REASONS = new Map<unknown, StopReason>([
  ['tool_calls', 'tool_use'],
  ['function_call', 'tool_use'],
  ['length', 'max_tokens'],
  ['content_filter', 'refusal'],
]);

const mapFinishReason = (reason: unknown): StopReason => STOP_REASONS.get(reason) ?? 'end_turn';

const firstChoice = (reply: Json): Json | undefined => recordsOf(reply.choices)[0];

/** Some providers report a failure with a 2xx status, or in the middle of a stream. */
export function isFailedChatReply(reply: Json): boolean {
  const choice = firstChoice(reply);
  return Boolean(reply.error) && (!choice || choice.finish_reason === 'error');
}

export function chatResponseToAnthropic(reply: Json): AnthropicMessage {
  const choice = firstChoice(reply);
  const message = recordOf(choice?.message);
  const [thinking, text] = [textOf(message.reasoning_content), textOf(message.content)];
  const content: ContentBlock[] = [];
  if (thinking) content.push({ type: 'thinking', thinking, signature: '' });
  if (text) content.push({ type: 'text', text });
  for (const [position, call] of recordsOf(message.tool_calls).entries()) {
    const { name, arguments: json } = recordOf(call.function);
    const id = textOf(call.id) || `${textOf(reply.id) || 'call'}_t${position}`;
    content.push({ type: 'tool_use', id, name: textOf(name), input: parseToolArguments(json) });
  }
  return toAnthropicMessage(reply, content, mapFinishReason(choice?.finish_reason));
}

export const createChatToAnthropicStream = (options?: TranslationOptions) =>
  createSseTranslator(writer => new ChatStreamMachine(writer), options);

class ChatStreamMachine implements SseStreamMachine {
  readonly #writer: BlockWriter;
  /** The open thinking or text block. Opening any other block closes it. */
  #prose: { readonly type: 'thinking' | 'text'; readonly index: number } | undefined;
  /** Block indexes of the tool calls. They stay open until the end, because parallel calls interleave. */
  readonly #toolBlocks: number[] = [];
  /** By tool-call index. */
  readonly #latestCalls = new Map<number, { readonly id: string; readonly block: number }>();
  #stopReason: StopReason | undefined;
  #usage: Json | undefined;

  constructor(writer: BlockWriter) {
    this.#writer = writer;
  }

  get isFinished(): boolean {
    return this.#stopReason !== undefined;
  }

  onData(frame: unknown): void {
    const chunk = recordOf(frame);
    if (isPlainRecord(chunk.usage)) this.#usage = chunk.usage;
    const choice = firstChoice(chunk);
    if (isFailedChatReply(chunk)) {
      this.#writer.error(failureMessage(chunk));
      this.finalize();
    } else if (choice) {
      this.#writer.start(chunk);
      this.#onChoice(choice);
    }
  }

  finalize(): void {
    // In index order: an open prose block is always the newest.
    for (const index of this.#toolBlocks) this.#writer.close(index);
    this.#closeProse();
    const reason = this.#stopReason ?? 'end_turn';
    // Some providers end tool calls with "stop". A call that was cut off must not run.
    this.#writer.end(reason === 'end_turn' && this.#toolBlocks.length > 0 ? 'tool_use' : reason, this.#usage);
  }

  #onChoice(choice: Json): void {
    const delta = recordOf(choice.delta);
    const [thinking, text] = [textOf(delta.reasoning_content), textOf(delta.content)];
    if (thinking) this.#writer.delta(this.#proseBlock('thinking'), { type: 'thinking_delta', thinking });
    if (text) this.#writer.delta(this.#proseBlock('text'), { type: 'text_delta', text });
    for (const [position, call] of recordsOf(delta.tool_calls).entries()) this.#onToolCall(call, position);
    if (choice.finish_reason) this.#stopReason = mapFinishReason(choice.finish_reason);
  }

  #onToolCall(call: Json, position: number): void {
    const { name, arguments: json } = recordOf(call.function);
    const id = textOf(call.id);
    const key = typeof call.index === 'number' ? call.index : position;
    let latest = this.#latestCalls.get(key);
    // Some providers give parallel calls no index, or all the same. Only the first piece of a call names its function.
    if (!latest || (id && textOf(name) && id !== latest.id)) {
      latest = { id, block: this.#openToolBlock(id, textOf(name)) };
      this.#latestCalls.set(key, latest);
    }
    if (textOf(json)) this.#writer.delta(latest.block, { type: 'input_json_delta', partial_json: textOf(json) });
  }

  #openToolBlock(callId: string, name: string): number {
    this.#closeProse();
    const id = callId || `${this.#writer.messageId}_t${this.#toolBlocks.length}`;
    const index = this.#writer.open({ type: 'tool_use', id, name: name || 'unknown_tool', input: {} });
    this.#toolBlocks.push(index);
    return index;
  }

  #proseBlock(type: 'thinking' | 'text'): number {
    if (this.#prose?.type !== type) {
      this.#closeProse();
      this.#prose = { type, index: this.#writer.open(type === 'text' ? { type, text: '' } : { type, thinking: '' }) };
    }
    return this.#prose.index;
  }

  #closeProse(): void {
    if (!this.#prose) return;
    const { type, index } = this.#prose;
    // Clients expect every thinking block to end with a signature.
    if (type === 'thinking') this.#writer.delta(index, { type: 'signature_delta', signature: '' });
    this.#writer.close(index);
    this.#prose = undefined;
  }
}
