// Reads the parts of an Anthropic Messages request that both OpenAI dialects map alike.
import { fieldAt, ownField, recordOf, recordsOf, textOf } from '#base/records.ts';
import type { Effort } from '../providers/effort.ts';
import type { Json } from './anthropic.ts';
import { blockTexts } from './request-blocks.ts';

export interface AnthropicMessagesRequest {
  readonly model: string;
  readonly system: string;
  readonly messages: readonly RequestMessage[];
  readonly maxTokens: number | undefined;
  readonly sampling: { readonly temperature?: number; readonly top_p?: number };
  /** Already mapped to OpenAI's levels. */
  readonly effort: (typeof EFFORT_TO_REASONING)[Effort] | undefined;
  readonly stream: boolean;
}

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

/** A member of the wrong type counts as absent. */
export function readRequest(request: Json): AnthropicMessagesRequest {
  const { max_tokens: maxTokens, temperature, top_p } = request;
  return {
    model: textOf(request.model),
    system: systemText(request.system),
    messages: readMessages(request.messages),
    maxTokens: typeof maxTokens === 'number' ? maxTokens : undefined,
    sampling: { ...(typeof temperature === 'number' && { temperature }), ...(typeof top_p === 'number' && { top_p }) },
    effort: ownField(EFFORT_TO_REASONING, textOf(fieldAt(request, 'output_config', 'effort'))),
    stream: request.stream === true,
  };
}

const readMessages = (messages: unknown): RequestMessage[] =>
  recordsOf(messages).flatMap(({ role, content }): RequestMessage[] => {
    if (role !== 'user' && role !== 'assistant') return [];
    return [{ role, content: typeof content === 'string' ? content : recordsOf(content) }];
  });

function systemText(system: unknown): string {
  if (typeof system === 'string') return system;
  return blockTexts(system)
    .filter(text => !text.trimStart().startsWith(BILLING_HEADER_PREFIX))
    .join('\n\n');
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
