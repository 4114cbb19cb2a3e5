/*
 * Builds the body of a Responses request from an Anthropic Messages request. The shared reader
 * first normalizes the fields, then each message becomes one or more input items, because calls,
 * their outputs and reasoning stand beside messages here instead of inside them. The block mappers
 * collect neighbouring text and flush it before a call or a call's output, which keeps the
 * conversation in order. Nothing is kept between requests.
 */
import { fieldAt, isPlainRecord, recordsOf, textOf } from '#base/records.ts';
import type { Json } from './anthropic.ts';
import { type RequestMessage, readRequest, toFunctionTool, toolOptions } from './messages-request.ts';
import { unpackReasoningSignature } from './reasoning-signature.ts';
import { blockTexts, imageUrls, stringifyToolInput, toolResultOutput } from './request-blocks.ts';

type UserPart = { type: 'input_text'; text: string } | { type: 'input_image'; image_url: string };

/**
 * A function call and its output are separate items, linked only by an equal `call_id`.
 */
type InputItem =
  | { type: 'message'; role: 'user'; content: UserPart[] }
  | { type: 'message'; role: 'assistant'; content: { type: 'output_text'; text: string }[] }
  | { type: 'reasoning'; id?: string; encrypted_content: string; summary: [] }
  | { type: 'function_call'; call_id: string; name: string; arguments: string }
  | { type: 'function_call_output'; call_id: string; output: string };

/**
 * Accepts the bare name and dated forms such as `web_search_20250305`. The anchors keep out longer
 * names that merely contain it.
 */
const WEB_SEARCH_TOOL_TYPE = /^web_search(_\d+)?$/;
/**
 * Applies to each result block, not to the whole request.
 */
const MAX_REPLAYED_RESULTS = 10;

export function anthropicToResponsesRequest(request: Json): Json {
  const { model, system, messages, maxTokens, sampling, effort, stream } = readRequest(request);
  // Absent options are left out entirely instead of being sent as empty values. Since `store` is
  // false, the upstream keeps no reasoning, so `include` asks for its encrypted form, which the
  // client must carry to the next turn.
  return {
    model,
    input: messages.flatMap(mapMessage),
    ...(system && { instructions: system }),
    ...(maxTokens !== undefined && { max_output_tokens: maxTokens }),
    ...sampling,
    ...toolOptions(request, recordsOf(request.tools).flatMap(mapTool), name => ({ type: 'function', name })),
    ...(effort && { reasoning: { effort } }),
    store: false,
    include: ['reasoning.encrypted_content'],
    ...(stream && { stream }),
  };
}

function mapTool(tool: Json): Json[] {
  // Checked first, because a search tool is run by the upstream and needs no schema of its own.
  if (WEB_SEARCH_TOOL_TYPE.test(textOf(tool.type))) return [mapWebSearchTool(tool)];
  const definition = toFunctionTool(tool);
  // Strict mode restricts which schemas are allowed, and a client's schema needn't meet those
  // limits. A tool without a usable definition is dropped.
  return definition ? [{ type: 'function', ...definition, strict: false }] : [];
}

/**
 * An empty domain list is omitted, so it sets no filter at all.
 */
const mapWebSearchTool = ({ allowed_domains, user_location }: Json): Json => ({
  type: 'web_search',
  ...(Array.isArray(allowed_domains) && allowed_domains.length > 0 && { filters: { allowed_domains } }),
  ...(isPlainRecord(user_location) && { user_location }),
});

const userMessage = (content: UserPart[]): InputItem => ({ type: 'message', role: 'user', content });

const assistantMessage = (text: string): InputItem => ({
  type: 'message',
  role: 'assistant',
  content: [{ type: 'output_text', text }],
});

function mapMessage({ role, content }: RequestMessage): InputItem[] {
  if (typeof content !== 'string') return role === 'user' ? mapUserBlocks(content) : mapAssistantBlocks(content);
  return [role === 'user' ? userMessage([{ type: 'input_text', text: content }]) : assistantMessage(content)];
}

/**
 * Splits one user message around its tool results. The blocks "C", a result with an image, and "D"
 * become a message with "C", the output, and a message with the image and "D".
 */
function mapUserBlocks(blocks: readonly Json[]): InputItem[] {
  const items: InputItem[] = [];
  let parts: UserPart[] = [];
  const flushParts = () => {
    if (parts.length > 0) items.push(userMessage(parts));
    // Needs a new array: the message just pushed still holds the old one, so emptying that in
    // place would erase its content.
    parts = [];
  };
  for (const block of blocks) {
    if (block.type === 'tool_result') {
      flushParts();
      items.push({ type: 'function_call_output', call_id: textOf(block.tool_use_id), output: toolResultOutput(block) });
    }
    // A tool result adds no text here, as its own text is already in the output; only its images
    // follow.
    for (const text of blockTexts([block])) parts.push({ type: 'input_text', text });
    // The output of a function is text, so a tool result's images travel in the next user message.
    for (const url of imageUrls(block)) parts.push({ type: 'input_image', image_url: url });
  }
  flushParts();
  return items;
}

function mapAssistantBlocks(blocks: readonly Json[]): InputItem[] {
  const items: InputItem[] = [];
  let text = '';
  const flushText = () => {
    if (text !== '') items.push(assistantMessage(text));
    text = '';
  };
  for (const block of blocks) {
    if (block.type === 'text') {
      text += textOf(block.text);
    } else if (block.type === 'thinking') {
      const reasoning = unpackReasoningSignature(block.signature);
      // Pushed without flushing, so reasoning goes ahead of any text still being collected. A
      // signature that can't be unpacked, such as one from another provider, drops the block.
      if (reasoning) items.push({ type: 'reasoning', ...reasoning, summary: [] });
    } else if (block.type === 'tool_use') {
      // Text written before the call has to become a message first, or it would end up after the
      // call.
      flushText();
      const call = { call_id: textOf(block.id), name: textOf(block.name), arguments: stringifyToolInput(block.input) };
      items.push({ type: 'function_call', ...call });
    } else {
      const search = describeSearch(block);
      // Starts a search note on its own line, but adds no blank first line when there is no text
      // yet.
      if (search !== '') text += text === '' ? search : `\n${search}`;
    }
  }
  flushText();
  return items;
}

/** The upstream stores nothing, so earlier searches are replayed as text. Empty for any other block. */
function describeSearch(block: Json): string {
  if (block.type === 'server_tool_use' && block.name === 'web_search')
    return `[searched the web: ${textOf(fieldAt(block, 'input', 'query'))}]`;
  if (block.type !== 'web_search_tool_result') return '';
  // Filtering comes before the cut, so unusable entries don't use up the limit. An error object in
  // place of the list yields no lines, and then the heading is left out too.
  const lines = recordsOf(block.content)
    .filter(({ type, url }) => type === 'web_search_result' && typeof url === 'string')
    .slice(0, MAX_REPLAYED_RESULTS)
    .map(({ title, url }) => `- ${textOf(title) || url} (${url})`);
  return lines.length > 0 ? ['[web search results]', ...lines].join('\n') : '';
}
