import { recordsOf, textOf } from '#base/records.ts';
import type { Json } from './anthropic.ts';
import { type RequestMessage, readRequest, toFunctionTool, toolOptions } from './messages-request.ts';
import { blockTexts, imageUrls, stringifyToolInput, toolResultOutput } from './request-blocks.ts';

type ChatPart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image_url'; readonly image_url: { readonly url: string } };

interface ChatToolCall {
  readonly id: string;
  readonly type: 'function';
  readonly function: { readonly name: string; readonly arguments: string };
}

type ChatMessage =
  | { readonly role: 'system' | 'user'; readonly content: string | readonly ChatPart[] }
  | { readonly role: 'assistant'; readonly content: string; readonly tool_calls?: readonly ChatToolCall[] }
  | { readonly role: 'tool'; readonly tool_call_id: string; readonly content: string };

export function anthropicToChatRequest(request: Json) {
  const { model, system, messages, maxTokens, sampling, effort, stream } = readRequest(request);
  const stop = request.stop_sequences;
  const params = {
    model,
    messages: [...(system ? [{ role: 'system', content: system } as const] : []), ...messages.flatMap(mapMessage)],
    ...(maxTokens !== undefined && { max_tokens: maxTokens }),
    ...sampling,
    ...(Array.isArray(stop) && stop.length > 0 && { stop }),
    ...toolOptions(request, mapTools(request.tools), name => ({ type: 'function', function: { name } }) as const),
    ...(effort && { reasoning_effort: effort }),
  };
  return stream ? { ...params, stream: true, stream_options: { include_usage: true } } : params;
}

const mapTools = (tools: unknown) =>
  recordsOf(tools)
    .flatMap(tool => toFunctionTool(tool) ?? [])
    .map(definition => ({ type: 'function', function: definition }) as const);

function mapMessage({ role, content }: RequestMessage): ChatMessage[] {
  if (typeof content === 'string') return [{ role, content }];
  return role === 'assistant' ? mapAssistantBlocks(content) : mapUserBlocks(content);
}

function mapAssistantBlocks(blocks: readonly Json[]): ChatMessage[] {
  const content = blockTexts(blocks).join('');
  const calls = blocks.filter(block => block.type === 'tool_use').map(mapToolUse);
  if (calls.length > 0) return [{ role: 'assistant', content, tool_calls: calls }];
  return content ? [{ role: 'assistant', content }] : [];
}

const mapToolUse = ({ id, name, input }: Json, index: number): ChatToolCall => ({
  id: typeof id === 'string' ? id : `call_${index}`,
  type: 'function',
  function: { name: textOf(name), arguments: stringifyToolInput(input) },
});

/** Tool messages must directly follow their calls and can't hold images, so everything else goes after them. */
function mapUserBlocks(blocks: readonly Json[]): ChatMessage[] {
  const results = blocks.filter(block => block.type === 'tool_result').map(mapToolResult);
  const parts = blocks.flatMap(mapUserParts);
  if (parts.length === 0) return results;
  const hasImage = parts.some(part => part.type === 'image_url');
  return [...results, { role: 'user', content: hasImage ? parts : blockTexts(blocks).join('') }];
}

const mapToolResult = (block: Json): ChatMessage => ({
  role: 'tool',
  tool_call_id: textOf(block.tool_use_id),
  content: toolResultOutput(block),
});

const mapUserParts = (block: Json): ChatPart[] => [
  ...blockTexts([block]).map(text => ({ type: 'text', text }) as const),
  ...imageUrls(block).map(url => ({ type: 'image_url', image_url: { url } }) as const),
];
