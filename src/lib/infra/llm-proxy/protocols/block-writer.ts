import { textOf } from '#base/records.ts';
import type { OnAnomaly } from '../usage/anomalies.ts';
import {
  type AnthropicErrorBody,
  type AnthropicMessage,
  type AnthropicUsage,
  anthropicError,
  type ContentBlock,
  type Json,
  normalizeOpenAiUsage,
  type StopReason,
  toAnthropicMessage,
} from './anthropic.ts';

export type BlockDelta =
  | { readonly type: 'text_delta'; readonly text: string }
  | { readonly type: 'thinking_delta'; readonly thinking: string }
  | { readonly type: 'signature_delta'; readonly signature: string }
  | { readonly type: 'input_json_delta'; readonly partial_json: string };

interface WriterOptions {
  readonly inputEstimate: number;
  readonly onAnomaly: OnAnomaly;
}

type AnthropicStreamEvent =
  | { readonly type: 'message_start'; readonly message: AnthropicMessage }
  | { readonly type: 'content_block_start'; readonly index: number; readonly content_block: ContentBlock }
  | { readonly type: 'content_block_delta'; readonly index: number; readonly delta: BlockDelta }
  | { readonly type: 'content_block_stop'; readonly index: number }
  | { readonly type: 'message_delta'; readonly delta: MessageEnd; readonly usage: AnthropicUsage }
  | { readonly type: 'message_stop' }
  | AnthropicErrorBody;

type MessageEnd = Pick<AnthropicMessage, 'stop_reason' | 'stop_sequence'>;

const encodeAnthropicEvent = (event: AnthropicStreamEvent): string =>
  `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;

/** Writes the events of one Anthropic message: its start, numbered content blocks with their deltas, and its end. */
export class BlockWriter {
  readonly #options: WriterOptions;
  #output = '';
  #state: 'new' | 'started' | 'ended' = 'new';
  #messageId = 'msg_stream';
  #nextIndex = 0;

  constructor(options: WriterOptions) {
    this.#options = options;
  }

  get messageId(): string {
    return this.#messageId;
  }

  get hasEnded(): boolean {
    return this.#state === 'ended';
  }

  /** The events written since the last call. */
  takeOutput(): string {
    const output = this.#output;
    this.#output = '';
    return output;
  }

  /** Starts the message with the id and model of an upstream reply, unless it has already started. */
  start({ id, model }: Json = {}): void {
    if (this.#state !== 'new') return;
    this.#state = 'started';
    this.#messageId = textOf(id) || this.#messageId;
    const reply = { id: this.#messageId, model, usage: { input_tokens: this.#options.inputEstimate } };
    this.#emit({ type: 'message_start', message: toAnthropicMessage(reply, [], null) });
  }

  /** Returns the block's index. */
  open(block: ContentBlock): number {
    this.start();
    const index = this.#nextIndex++;
    this.#emit({ type: 'content_block_start', index, content_block: block });
    return index;
  }

  delta(index: number, delta: BlockDelta): void {
    this.#emit({ type: 'content_block_delta', index, delta });
  }

  close(index: number): void {
    this.#emit({ type: 'content_block_stop', index });
  }

  error(message: string): void {
    this.start();
    this.#emit(anthropicError('api_error', message));
  }

  /** `usage` is the upstream's last usage object, if it sent one. */
  end(stopReason: StopReason, usage: Json | undefined): void {
    this.start();
    this.#state = 'ended';
    if (!usage) this.#options.onAnomaly('missing_usage', 'stream ended without a usage payload');
    const delta = { stop_reason: stopReason, stop_sequence: null };
    this.#emit({ type: 'message_delta', delta, usage: normalizeOpenAiUsage(usage) });
    this.#emit({ type: 'message_stop' });
  }

  #emit(event: AnthropicStreamEvent): void {
    this.#output += encodeAnthropicEvent(event);
  }
}
