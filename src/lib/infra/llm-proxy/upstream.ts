// Builds the request that goes to a provider, in that provider's protocol.
import { stripLongContextBeta } from '../rpc/long-context.ts';
import { buildProtocolRequest, estimateCountTokens, normalizeOpenAiBaseUrl } from './protocols/dispatch.ts';
import type { ProviderProtocol } from './providers/providers.ts';
import { refuse } from './refusals.ts';
import type { Route } from './routing.ts';

export interface UpstreamCall {
  readonly base: string;
  readonly path: string;
  /** Plain pairs: `Headers` would throw an error that quotes the key if the key is malformed. */
  readonly headers: [name: string, value: string][];
  readonly body: string | ReadableStream<Uint8Array> | null;
  readonly redirect?: 'error';
  /** Set if the reply has to be translated back. */
  readonly inputEstimate?: number;
}

const DEFAULT_UPSTREAM = 'https://api.anthropic.com';

const STRIP_REQUEST_HEADERS = new Set([
  'host',
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'te',
  'trailer',
  'upgrade',
  'transfer-encoding',
  'content-length',
  'x-api-key',
  'authorization',
  // `fetch` must only be offered encodings that it can decode, and it rejects `expect`.
  'accept-encoding',
  'expect',
]);

const MESSAGES_ENDPOINTS = new Set(['POST /v1/messages', 'POST /v1/messages/count_tokens']);

export const isMessagesRequest = (endpoint: string): boolean => MESSAGES_ENDPOINTS.has(endpoint);

/** The list of models, or one of them. */
const MODELS_ENDPOINT = /^GET \/v1\/models(\/[\w.-]+)?$/;

/** A token buys replies of a model. Other endpoints, such as batches, are unmetered and show other users' data. */
export const isServed = (endpoint: string, protocol: ProviderProtocol): boolean =>
  isMessagesRequest(endpoint) || (protocol === 'anthropic' && MODELS_ENDPOINT.test(endpoint));

/** Forwards the request with the provider's key in place of the token. */
export function passThroughCall(request: Request, tail: string, { provider, body }: Route): UpstreamCall {
  const headers = [...request.headers].filter(
    ([name]) => !STRIP_REQUEST_HEADERS.has(name) && name !== 'anthropic-beta',
  );
  const beta = stripLongContextBeta(request.headers.get('anthropic-beta'));
  if (beta) headers.push(['anthropic-beta', beta]);
  headers.push(['x-api-key', provider.apiKey]);
  const base = provider.baseUrl || process.env.KIVO_LLM_DEFAULT_UPSTREAM || DEFAULT_UPSTREAM;
  // On a redirect to another origin, `fetch` drops `authorization` but would send `x-api-key` along.
  return { base: base.replace(/\/+$/, ''), path: tail, headers, body: body ?? request.body, redirect: 'error' };
}

/** Returns a `Response` if the gateway answers the request itself. */
export async function translatedCall(
  request: Request,
  tail: string,
  { provider, body }: Route,
): Promise<UpstreamCall | Response> {
  const json = body ?? (await request.text());
  if (tail.startsWith('/v1/messages/count_tokens')) return Response.json({ input_tokens: estimateCountTokens(json) });
  const translated = buildProtocolRequest(provider.protocol, json);
  if (typeof translated === 'string') return refuse(translated);
  const { stream, ...call } = translated;
  return {
    ...call,
    base: normalizeOpenAiBaseUrl(provider.baseUrl),
    headers: [
      ['content-type', 'application/json'],
      ['accept', stream ? 'text/event-stream' : 'application/json'],
      ['authorization', `Bearer ${provider.apiKey}`],
    ],
  };
}
