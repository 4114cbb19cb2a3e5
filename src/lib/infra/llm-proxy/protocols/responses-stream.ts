/*
 * Translates the events of a streamed Responses reply into Anthropic content blocks as they
 * arrive. An added item opens a block, its deltas are passed on at once, and the finished item
 * supplies what only it knows, such as a signature or a search query, before the block closes.
 * Finalizing closes whatever is still open, then writes the search results, then ends the message.
 * The block writer holds the outgoing message, while the machine remembers items, finished
 * searches and citations.
 */
import { isPlainRecord, recordOf, textOf } from '#base/records.ts';
import { type ContentBlock, failureMessage, type Json } from './anthropic.ts';
import type { BlockWriter } from './block-writer.ts';
import { packReasoningSignature } from './reasoning-signature.ts';
import { annotationsOf, callId, citationResults, responsesStopReason, searchInput } from './responses-reply.ts';
import { createSseTranslator, type SseStreamMachine, type TranslationOptions } from './sse-translator.ts';

/** An output item of the upstream, and the block that stands for it. */
interface Item {
  readonly block: ContentBlock;
  /**
   * The writer's index for the block. It can differ from the output index, since items of unknown
   * types get no block.
   */
  readonly index: number;
  /**
   * Closed items stay in the map with this set to false, so late deltas are ignored and a tool
   * call still counts for the stop reason.
   */
  isOpen: boolean;
  /** The number of characters of a function call's arguments that were already sent. */
  streamed: number;
}

export const createResponsesToAnthropicStream = (options?: TranslationOptions) =>
  createSseTranslator(writer => new ResponsesStreamMachine(writer), options);

class ResponsesStreamMachine implements SseStreamMachine {
  /** The upstream's last event ends the message itself, so a stream that ends without it is cut off. */
  readonly isFinished = false;
  readonly #writer: BlockWriter;
  /** By output index. */
  readonly #items = new Map<number, Item>();
  /** The ids of finished searches. Their result blocks come last, when all citations are known. */
  readonly #searchIds: string[] = [];
  /**
   * Citations from the stream, kept in case the final reply doesn't repeat them.
   */
  readonly #annotations: Json[] = [];

  constructor(writer: BlockWriter) {
    this.#writer = writer;
  }

  onData(frame: unknown): void {
    const event = recordOf(frame);
    // A delta without an index is dropped, as its block is unknown, whereas adding and finishing
    // an item fall back to index 0.
    const outputIndex = typeof event.output_index === 'number' ? event.output_index : undefined;
    switch (event.type) {
      case 'response.created':
      case 'response.in_progress':
        this.#writer.start(recordOf(event.response));
        break;
      case 'response.output_item.added':
        this.#open(outputIndex ?? 0, recordOf(event.item));
        break;
      case 'response.output_text.delta':
        this.#append(outputIndex, 'text', textOf(event.delta));
        break;
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        this.#append(outputIndex, 'thinking', textOf(event.delta));
        break;
      case 'response.function_call_arguments.delta':
        this.#append(outputIndex, 'arguments', textOf(event.delta));
        break;
      case 'response.output_item.done':
        this.#close(outputIndex ?? 0, recordOf(event.item));
        break;
      case 'response.output_text.annotation.added':
        this.#annotations.push(recordOf(event.annotation));
        break;
      case 'response.completed':
      case 'response.incomplete':
        this.finalize(recordOf(event.response));
        break;
      case 'response.failed':
        // The error goes out before finalizing, which ends the message.
        this.#writer.error(failureMessage(event.response));
        this.finalize(recordOf(event.response));
        break;
      case 'error':
        this.#writer.error(textOf(event.message) || failureMessage(event));
        this.finalize();
        break;
    }
  }

  /**
   * The order matters: closing an open search adds its id to the list that the result blocks are
   * then written from, and the message can end only after those. The translator makes no further
   * calls once the message has ended.
   */
  finalize(reply: Json = {}): void {
    // Without a comparison function, JavaScript sorts numbers as text and would put 10 before 2.
    for (const outputIndex of [...this.#items.keys()].sort((a, b) => a - b)) this.#close(outputIndex, {});
    // A citation may come both in the stream and in the final reply; merging by URL removes the
    // repeat.
    const content = citationResults([...this.#annotations, ...annotationsOf(reply)]);
    for (const id of this.#searchIds)
      this.#writer.close(this.#writer.open({ type: 'web_search_tool_result', tool_use_id: id, content }));
    const hasFunctionCall = this.#items.values().some(item => item.block.type === 'tool_use');
    const usage = isPlainRecord(reply.usage) ? reply.usage : undefined;
    this.#writer.end(responsesStopReason(reply, hasFunctionCall), usage);
  }

  #open(outputIndex: number, item: Json): void {
    // An item can arrive before any event that announces the response, so the message is started
    // here too.
    this.#writer.start();
    // A repeated index keeps its first block. An unknown type leaves no entry, so its later deltas
    // find nothing and are dropped.
    const block = this.#items.has(outputIndex) ? undefined : emptyBlock(item, this.#writer.messageId, outputIndex);
    if (block) this.#items.set(outputIndex, { block, index: this.#writer.open(block), isOpen: true, streamed: 0 });
  }

  #append(outputIndex: number | undefined, kind: 'text' | 'thinking' | 'arguments', text: string): void {
    const item = outputIndex === undefined ? undefined : this.#items.get(outputIndex);
    if (!item?.isOpen || text === '') return;
    if (kind === 'text') {
      this.#writer.delta(item.index, { type: 'text_delta', text });
    } else if (kind === 'thinking') {
      this.#writer.delta(item.index, { type: 'thinking_delta', thinking: text });
    } else {
      // Counts what was sent so that closing can add just the rest. After `{"a":` the count is 5,
      // and if the finished arguments are `{"a":1}`, only `1}` follows.
      item.streamed += text.length;
      this.#writer.delta(item.index, { type: 'input_json_delta', partial_json: text });
    }
  }

  /**
   * Closing twice has no effect. When finalizing, the finished item is empty, so a tool call gets
   * no further arguments and a search gets an empty query.
   */
  #close(outputIndex: number, finished: Json): void {
    const item = this.#items.get(outputIndex);
    if (!item?.isOpen) return;
    const { block, index, streamed } = item;
    if (block.type === 'tool_use') {
      // Some providers send the arguments, or the rest of them, only with the finished item.
      this.#append(outputIndex, 'arguments', textOf(finished.arguments).slice(streamed));
    } else if (block.type === 'server_tool_use') {
      // The query is read only from the finished item, so the whole input goes out as a single
      // delta, for example `{"query":"tides"}`.
      this.#append(outputIndex, 'arguments', JSON.stringify(searchInput(finished)));
      this.#searchIds.push(block.id);
    } else if (block.type === 'thinking') {
      const signature = packReasoningSignature(finished.id, finished.encrypted_content);
      this.#writer.delta(index, { type: 'signature_delta', signature });
    }
    // Has to come after the appends above, which ignore a closed item.
    item.isOpen = false;
    this.#writer.close(index);
  }
}

/**
 * Blocks start empty because their content follows as deltas. The id and name can't be changed by
 * a delta, so they must be settled here.
 */
function emptyBlock(item: Json, messageId: string, outputIndex: number): ContentBlock | undefined {
  switch (item.type) {
    case 'reasoning':
      return { type: 'thinking', thinking: '' };
    case 'message':
      return { type: 'text', text: '' };
    case 'function_call': {
      // The output index keeps made-up ids distinct within a message: index 2 gives the message id
      // followed by `_t2`.
      const id = callId(item) || `${messageId}_t${outputIndex}`;
      return { type: 'tool_use', id, name: textOf(item.name) || 'unknown_tool', input: {} };
    }
    case 'web_search_call': {
      const id = textOf(item.id) || `${messageId}_ws${outputIndex}`;
      return { type: 'server_tool_use', id, name: 'web_search', input: {} };
    }
    default:
      return undefined;
  }
}
