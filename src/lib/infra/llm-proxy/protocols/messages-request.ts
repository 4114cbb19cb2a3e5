// Reads the parts of an Anthropic Messages request that both OpenAI dialects map alike.
import { fieldAt, ownField, recordOf, recordsOf, textOf } from '#base/records.ts';
import type { Effort } from '../providers/effort.ts';
import type { Json } from './anthropic.ts';

export interface RequestMessage {
  readonly role: 'user' | 'assistant';
  readonly content: string | readonly Json[];
}

export interface FunctionTool {
  readonly name: string;
  readonly description?: string;
  readonly parameters: Json;
}

/** Clients put billing metadata into a system block. It means nothing to other providers. */
const BILLING_HEADER_PREFIX = 'x-anthropic-billing-header:';

const EFFORT_TO_REASONING = {
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'high',
} as const satisfies Record<Effort, string>;

const TOOL_CHOICES = { auto: 'auto', any: 'required', none: 'none', tool: 'required' } as const;

export const readMessages = (request: Json): RequestMessage[] =>
  recordsOf(request.messages).flatMap(({ role, content }): RequestMessage[] => {
    if (role !== 'user' && role !== 'assistant') return [];
    return [{ role, content: typeof content === 'string' ? content : recordsOf(content) }];
  });

/** The non-empty texts of a list's text blocks. */
export const blockTexts = (blocks: unknown): string[] =>
  recordsOf(blocks).flatMap(block => (block.type === 'text' && textOf(block.text)) || []);

export function systemText(system: unknown): string {
  if (typeof system === 'string') return system;
  return blockTexts(system)
    .filter(text => !text.trimStart().startsWith(BILLING_HEADER_PREFIX))
    .join('\n\n');
}

function imageBlockToUrl(block: Json): string {
  const { type, media_type: mediaType, data, url } = recordOf(block.source);
  if (type === 'base64' && textOf(mediaType) && textOf(data)) return `data:${mediaType};base64,${data}`;
  return type === 'url' ? textOf(url) : '';
}

/** The URL of an image block, or those of the images inside a tool result. */
export function imageUrls(block: Json): string[] {
  const blocks = block.type === 'tool_result' ? recordsOf(block.content) : [block];
  return blocks.flatMap(each => (each.type === 'image' && imageBlockToUrl(each)) || []);
}

export const stringifyToolInput = (input: unknown): string => JSON.stringify(input ?? {});

/** OpenAI's tool results have no error flag, so the text has to say it. */
export function toolResultOutput({ content, is_error: isError }: Json): string {
  const text = typeof content === 'string' ? content : blockTexts(content).join('\n');
  return isError && !/^error\b/i.test(text) ? `Error: ${text}` : text;
}

/** Returns undefined for server tools and incomplete definitions. */
export function toFunctionTool(tool: Json): FunctionTool | undefined {
  const [name, description] = [textOf(tool.name), textOf(tool.description)];
  if (name === '' || (tool.type ?? 'custom') !== 'custom' || !tool.input_schema) return undefined;
  return { name, ...(description && { description }), parameters: tool.input_schema as Json };
}

/** The tool members of a request. `chooseByName` builds the dialect's form of choosing one particular tool. */
export function toolOptions<Tool, Choice>(request: Json, tools: Tool[], chooseByName: (name: string) => Choice) {
  const { type, name, disable_parallel_tool_use: isSerial } = recordOf(request.tool_choice);
  const choice = type === 'tool' && textOf(name) ? chooseByName(textOf(name)) : ownField(TOOL_CHOICES, textOf(type));
  return {
    ...(tools.length > 0 && { tools }),
    ...(tools.length > 0 && choice !== undefined && { tool_choice: choice }),
    ...(Boolean(isSerial) && { parallel_tool_calls: false }),
  };
}

export const samplingOptions = ({ temperature, top_p }: Json) => ({
  ...(typeof temperature === 'number' && { temperature }),
  ...(typeof top_p === 'number' && { top_p }),
});

export const reasoningEffort = (request: Json) =>
  ownField(EFFORT_TO_REASONING, textOf(fieldAt(request, 'output_config', 'effort')));
