// The Anthropic Messages records that the gateway writes, and what both OpenAI dialects share in mapping to them.
import { fieldAt, isPlainRecord, parseJson, textOf } from '#base/records.ts';

/** An unvalidated JSON object. The mappings drop whatever they don't understand instead of failing. */
export type Json = Readonly<Record<string, unknown>>;

export type StopReason = 'end_turn' | 'tool_use' | 'max_tokens' | 'refusal';

export interface AnthropicUsage {
  readonly input_tokens: number;
  readonly output_tokens: number;
  readonly cache_read_input_tokens: number;
  readonly cache_creation_input_tokens: number;
}

export interface SearchResult {
  readonly type: 'web_search_result';
  readonly url: string;
  readonly title: string;
}

export type ContentBlock =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'thinking'; readonly thinking: string; readonly signature?: string }
  | { readonly type: 'tool_use' | 'server_tool_use'; readonly id: string; readonly name: string; readonly input: Json }
  | { readonly type: 'web_search_tool_result'; readonly tool_use_id: string; readonly content: SearchResult[] };

export interface AnthropicMessage {
  readonly id: string;
  readonly type: 'message';
  readonly role: 'assistant';
  readonly model: string;
  readonly content: readonly ContentBlock[];
  readonly stop_reason: StopReason | null;
  readonly stop_sequence: null;
  readonly usage: AnthropicUsage;
}

export interface AnthropicErrorBody {
  readonly type: 'error';
  /** `details` tell a client what it can do about the error. */
  readonly error: { readonly type: string; readonly message: string; readonly details?: Json };
}

/** The input key under which tool arguments arrive that are not a JSON object. */
export const RAW_ARGUMENTS = '__raw_arguments';

export const anthropicError = (type: string, message: string, details?: Json): AnthropicErrorBody => ({
  type: 'error',
  error: { type, message, ...(details && { details }) },
});

/** Builds a message with the id, model and usage of an OpenAI reply. */
export const toAnthropicMessage = (
  reply: Json,
  content: readonly ContentBlock[],
  stopReason: StopReason | null,
): AnthropicMessage => ({
  id: textOf(reply.id) || 'msg_translated',
  type: 'message',
  role: 'assistant',
  model: textOf(reply.model),
  content,
  stop_reason: stopReason,
  stop_sequence: null,
  usage: normalizeOpenAiUsage(reply.usage),
});

/** OpenAI counts cached tokens as part of the input; Anthropic counts them separately. */
export function normalizeOpenAiUsage(usage: unknown): AnthropicUsage {
  const count = (...path: string[]) => {
    const value = fieldAt(usage, ...path);
    return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;
  };
  const total = count('prompt_tokens') || count('input_tokens');
  const cached =
    count('prompt_tokens_details', 'cached_tokens') ||
    count('prompt_cache_hit_tokens') ||
    count('input_tokens_details', 'cached_tokens');
  return {
    input_tokens: Math.max(0, total - cached),
    output_tokens: count('completion_tokens') || count('output_tokens'),
    cache_read_input_tokens: Math.min(cached, total),
    cache_creation_input_tokens: 0,
  };
}

export function parseToolArguments(json: unknown): Json {
  const text = textOf(json);
  if (text.trim() === '') return {};
  const input = parseJson(text);
  return isPlainRecord(input) ? input : { [RAW_ARGUMENTS]: text };
}

/** The message of an OpenAI error, wherever the provider put it; empty if there is none. */
export const upstreamMessage = (body: unknown): string =>
  textOf(fieldAt(body, 'error', 'message')) || textOf(fieldAt(body, 'error')) || textOf(fieldAt(body, 'message'));

/** The message of a failure that arrived with a 2xx status. */
export const failureMessage = (body: unknown): string => upstreamMessage(body) || 'upstream error';
