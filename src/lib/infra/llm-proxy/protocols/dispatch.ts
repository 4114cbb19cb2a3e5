// Translates a Messages request for a provider of an OpenAI protocol, and that provider's reply back.
import { isPlainRecord, parseJson, recordOf } from '#base/records.ts';
import { withoutSecret } from '#infra/debug.ts';
import type { ProviderProtocol } from '../providers/providers.ts';
import { guardAnomalies } from '../usage/anomalies.ts';
import { isEventStream } from '../usage/event-lines.ts';
import {
  type AnthropicMessage,
  anthropicError,
  failureMessage,
  type Json,
  RAW_ARGUMENTS,
  upstreamMessage,
} from './anthropic.ts';
import { chatResponseToAnthropic, createChatToAnthropicStream, isFailedChatReply } from './chat-reply.ts';
import { anthropicToChatRequest } from './chat-request.ts';
import { isFailedResponse, responsesResponseToAnthropic } from './responses-reply.ts';
import { anthropicToResponsesRequest } from './responses-request.ts';
import { createResponsesToAnthropicStream } from './responses-stream.ts';
import type { TranslationOptions } from './sse-translator.ts';

export interface ProtocolRequest {
  readonly path: string;
  readonly body: string;
  readonly stream: boolean;
  readonly inputEstimate: number;
}

interface Dialect {
  readonly path: string;
  mapRequest(request: Json): object;
  isFailure(reply: Json): boolean;
  mapReply(reply: Json): AnthropicMessage;
  createStream(options: TranslationOptions): TransformStream<Uint8Array, Uint8Array>;
}

const CHAT: Dialect = {
  path: '/chat/completions',
  mapRequest: anthropicToChatRequest,
  isFailure: isFailedChatReply,
  mapReply: chatResponseToAnthropic,
  createStream: createChatToAnthropicStream,
};

const RESPONSES: Dialect = {
  path: '/responses',
  mapRequest: anthropicToResponsesRequest,
  isFailure: isFailedResponse,
  mapReply: responsesResponseToAnthropic,
  createStream: createResponsesToAnthropicStream,
};

/** Null for a protocol that needs no translation, or can't serve a Messages request. */
const DIALECTS: Readonly<Record<ProviderProtocol, Dialect | null>> = {
  anthropic: null,
  'openai-chat': CHAT,
  'openai-responses': RESPONSES,
  'openai-images': null,
};

const ERROR_TYPES = new Map([
  [401, 'authentication_error'],
  [403, 'permission_error'],
  [404, 'not_found_error'],
  [413, 'request_too_large'],
  [429, 'rate_limit_error'],
  [529, 'overloaded_error'],
]);

/** In characters. */
const MAX_BODY_BUFFER = 4 * 1024 * 1024;
const CHARS_PER_TOKEN = 4;

/** Returns the kind of refusal if the body is no Messages request, or the protocol can't serve it. */
export function buildProtocolRequest(
  protocol: ProviderProtocol,
  json: string,
): ProtocolRequest | 'invalidBody' | 'unsupportedThread' {
  const request = recordOf(parseJson(json));
  const dialect = DIALECTS[protocol];
  if (!Array.isArray(request.messages) || !dialect) return 'invalidBody';
  // The request lacks the messages that the client believes to be stored.
  if (isPlainRecord(request.thread)) return 'unsupportedThread';
  const body = JSON.stringify(dialect.mapRequest(request));
  return { path: dialect.path, body, stream: request.stream === true, inputEstimate: estimateBodyTokens(request) };
}

function estimateBodyTokens({ system, messages, tools }: Json): number {
  const prompt = JSON.stringify({ system: system ?? '', messages: messages ?? [], tools: tools ?? [] });
  return Math.ceil(prompt.length / CHARS_PER_TOKEN);
}

export function estimateCountTokens(json: string): number {
  const request = parseJson(json);
  return isPlainRecord(request) ? estimateBodyTokens(request) : 1;
}

/** Administrators enter base URLs both with and without the endpoint's path. */
export const normalizeOpenAiBaseUrl = (baseUrl: string): string =>
  baseUrl.trim().replace(/\/*(\/chat\/completions|\/responses)?\/*$/, '');

const anthropicErrorType = (status: number): string =>
  ERROR_TYPES.get(status) ?? (status >= 500 ? 'api_error' : 'invalid_request_error');

export const errorResponse = (status: number, message: string, details?: Json): Response =>
  jsonResponse(status, JSON.stringify(anthropicError(anthropicErrorType(status), message, details)));

const NULL_BODY_STATUSES = [204, 205, 304];

const jsonResponse = (status: number, json: string): Response =>
  new Response(NULL_BODY_STATUSES.includes(status) ? null : json, {
    status,
    headers: { 'content-type': 'application/json' },
  });

/** Nothing of the upstream's reply reaches the client untranslated, not even a header. */
export async function wrapProtocolResponse(
  protocol: ProviderProtocol,
  { ok, status, headers, body }: Response,
  options: TranslationOptions = {},
): Promise<Response> {
  const dialect = DIALECTS[protocol];
  if (!dialect) throw new Error(`replies of ${protocol} are not translated`);
  if (ok && body && isEventStream(headers.get('content-type'))) {
    const events = body.pipeThrough(dialect.createStream(options));
    return new Response(events, { status, headers: { 'content-type': 'text/event-stream' } });
  }

  const { secret = '' } = options;
  const onAnomaly = guardAnomalies(options.onAnomaly);
  const text = await readBounded(body);
  const reply = parseJson(text);
  const excerpt = (length: number) => withoutSecret(text, secret).slice(0, length);
  const fail = (answerStatus: number, reason: string) => {
    const message = withoutSecret(reason, secret);
    onAnomaly('upstream_error', `HTTP ${status}: ${message.slice(0, 500)}`);
    return errorResponse(answerStatus, message);
  };

  if (!ok) return fail(status, upstreamMessage(reply) || excerpt(500).trim() || `upstream HTTP ${status}`);
  if (reply === undefined) {
    onAnomaly('non_json_2xx', excerpt(300));
    return errorResponse(502, `upstream returned non-JSON body: ${excerpt(200)}`);
  }
  if (dialect.isFailure(recordOf(reply))) return fail(502, failureMessage(reply));

  const message = JSON.stringify(dialect.mapReply(recordOf(reply)));
  if (message.includes(`"${RAW_ARGUMENTS}"`))
    onAnomaly('bad_tool_args', `non-JSON tool_call arguments (wrapped as ${RAW_ARGUMENTS})`);
  return jsonResponse(status, message);
}

/** Stops reading at the limit. A body that fails counts as empty. */
async function readBounded(body: ReadableStream<Uint8Array> | null): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  try {
    for await (const chunk of body ?? []) {
      text += decoder.decode(chunk, { stream: true });
      if (text.length >= MAX_BODY_BUFFER) break;
    }
  } catch {
    return '';
  }
  return text.slice(0, MAX_BODY_BUFFER);
}
