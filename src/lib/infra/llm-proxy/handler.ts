// The LLM gateway. Clients speak the Anthropic Messages API and present a per-turn token in place of an API key; the
// gateway forwards to the provider that the token is bound to, and charges every reply that is read to its end.
import { AsyncLocalStorage } from 'node:async_hooks';
import { errorMessage } from '#base/error-message.ts';
import type { TokenUsage } from '#modules/credits/meter.ts';
import { withoutSecret } from '../debug.ts';
import { debitProxyUsage } from './credit-gate.ts';
import { wrapProtocolResponse } from './protocols/dispatch.ts';
import { debug } from './providers/debug.ts';
import { resolveProxyProviderWithFailover } from './providers/selection.ts';
import { redactReply } from './redact-reply.ts';
import { refuse } from './refusals.ts';
import { type Route, routeMessagesRequest } from './routing.ts';
import { type AgentLlmTokenScope, consumeAgentLlmToken, rebindAgentLlmTokenProvider } from './tokens/tokens.ts';
import { isMessagesRequest, passThroughCall, translatedCall } from './upstream.ts';
import { type OnAnomaly, recordProxyAnomaly } from './usage/anomalies.ts';
import { captureUsageStream } from './usage/capture.ts';
import { recordProviderUsage } from './usage/provider-usage.ts';

export interface LlmProxyOptions {
  /** The route prefix to remove from the path. */
  readonly prefix?: string;
  /** Receives background writes that must be allowed to finish after the reply has been returned. */
  readonly waitUntil?: (task: Promise<unknown>) => void;
  readonly fetch?: typeof fetch;
  readonly clock?: () => Date;
  readonly random?: () => number;
}

/** An authorised request, with the route that it takes. */
interface Call extends Route, Pick<LlmProxyOptions, 'waitUntil'> {
  readonly scope: AgentLlmTokenScope;
  readonly clock: () => Date;
}

/** `fetch` has already decoded the body, so its encoding and length no longer apply. */
const STRIP_RESPONSE_HEADERS = ['content-encoding', 'content-length', 'transfer-encoding', 'connection', 'keep-alive'];

/** Refusals are error replies; only a failure of the database is thrown. */
export async function handleLlmProxyRequest(request: Request, options: LlmProxyOptions = {}): Promise<Response> {
  const { prefix = '', fetch = globalThis.fetch, clock = () => new Date(), random = Math.random } = options;
  const url = new URL(request.url);
  if (url.pathname.endsWith('/api/web/domain_info')) {
    debug('web-fetch preflight short-circuit → can_fetch:true');
    return Response.json({ can_fetch: true });
  }

  const token = readToken(request.headers);
  if (!token) return refuse('missingToken');
  const now = clock();
  const consumed = await consumeAgentLlmToken(token, now);
  if (consumed.status !== 'ok') return refuse(consumed.status === 'over_quota' ? 'overQuota' : 'invalidToken');

  const { scope } = consumed;
  const { agentKind, providerId, sessionId } = scope;
  if (!providerId) return refuse('unboundToken');
  const resolution = await resolveProxyProviderWithFailover({ providerId, sessionId }, { now, random });
  if (!resolution?.provider.apiKey) return refuse('providerMissing', providerId);
  const { provider, failedOverTo } = resolution;
  if (failedOverTo) {
    // A token that isn't rebound just fails over again at the next request. One without a meter context must: the
    // provider that it is bound to is the only record of its turn's model.
    if (scope.meterContext)
      await rebindAgentLlmTokenProvider(token, failedOverTo).catch(error => debug('rebind failed', String(error)));
    debug('provider failover (disabled mid-turn)', { agentKind, sessionId, from: providerId, to: failedOverTo });
  }

  const tail = forwardedTail(url, prefix);
  const route = isMessagesRequest(request, tail)
    ? await routeMessagesRequest(request, scope, resolution, { now, random })
    : { provider };
  return forward(request, tail, { ...options, ...route, scope, clock }, fetch);
}

const readToken = (headers: Headers): string | undefined =>
  headers.get('x-api-key') || /^Bearer (.+)/.exec(headers.get('authorization') ?? '')?.[1];

/**
 * The tail always starts with a slash. Otherwise it would extend the upstream's host name, and the key would go there.
 */
function forwardedTail({ pathname, search }: URL, prefix: string): string {
  const hasPrefix = pathname === prefix || pathname.startsWith(`${prefix}/`);
  return ((hasPrefix ? pathname.slice(prefix.length) : pathname) || '/') + search;
}

async function forward(request: Request, tail: string, call: Call, fetch: typeof globalThis.fetch): Promise<Response> {
  const { id: providerId, protocol, apiKey: secret } = call.provider;
  const onAnomaly = anomalyRecorder(call);
  const upstream =
    protocol === 'anthropic'
      ? passThroughCall(request, tail, call)
      : await translatedCall(request, tail, call, onAnomaly);
  if (upstream instanceof Response) return upstream;

  const { agentKind, appId, sessionId } = call.scope;
  const { base, path, inputEstimate, ...outgoing } = upstream;
  debug('forwarding upstream', { agentKind, appId, sessionId, providerId, protocol, base, tail });
  const init = { ...outgoing, method: request.method, duplex: 'half', signal: request.signal } as const;
  let reply: Response;
  try {
    reply = await fetch(base + path, init);
  } catch (error) {
    return refuse('unreachable', withoutSecret(errorMessage(error), secret));
  }
  debug('upstream responded', { status: reply.status, agentKind, providerId, protocol });
  const relayed =
    inputEstimate === undefined
      ? redactReply(reply, secret)
      : await wrapProtocolResponse(protocol, reply, { inputEstimate, onAnomaly, secret });
  return meteredReply(relayed, call);
}

function anomalyRecorder({ scope, provider, clock, waitUntil }: Call): OnAnomaly {
  const { agentKind, appId, sessionId } = scope;
  const { id: providerId, protocol } = provider;
  // Bound to the request's context, because whoever reads the reply may run in another.
  return AsyncLocalStorage.bind<OnAnomaly>((kind, detail) => {
    if (kind === 'translator_crash')
      console.error('[llm-proxy] translator crash', { protocol, providerId, detail: detail.slice(0, 300) });
    const write = recordProxyAnomaly({ kind, detail, protocol, providerId, agentKind, appId, sessionId }, clock());
    waitUntil?.(write);
  });
}

function meteredReply({ status, statusText, headers: upstreamHeaders, body }: Response, call: Call): Response {
  const headers = new Headers(upstreamHeaders);
  for (const name of STRIP_RESPONSE_HEADERS) headers.delete(name);
  const onComplete = AsyncLocalStorage.bind((usage: TokenUsage) => recordUsage(usage, call));
  const metered = body && captureUsageStream(body, headers.get('content-type'), onComplete);
  return new Response(metered, { status, statusText, headers });
}

async function recordUsage(usage: TokenUsage, { scope, provider, isAuxiliary, clock, waitUntil }: Call): Promise<void> {
  const { id: providerId, pricing, model } = provider;
  const { meterContext } = scope;
  const now = clock();
  const served = { providerId, usage, pricing };
  const writes = Promise.all([
    recordProviderUsage(served, now),
    meterContext &&
      debitProxyUsage(meterContext, scope, served, { now, ...(isAuxiliary && { cascadeTier: true, model }) }),
  ]);
  waitUntil?.(writes);
  await writes;
}
