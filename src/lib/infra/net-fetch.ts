import type { IncomingMessage } from 'node:http';
import { isIP, type LookupFunction } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { constants, createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { withTimeout } from '#base/with-timeout.ts';

export interface NetFetchInit extends RequestInit {
  /** Replaces the system's DNS lookup. It can reject an address before a connection is opened. */
  readonly lookup?: LookupFunction;
  /** Called before each redirect is followed; may remove headers, or throw to reject it. Requires `lookup`. */
  readonly onRedirect?: (redirect: { readonly from: URL; readonly to: URL; readonly headers: Headers }) => void;
}

const REDIRECT_LIMIT = 20;
/** The headers that Node's `fetch` adds. Some services reject requests without a user agent. */
const DEFAULT_HEADERS = [
  ['accept', '*/*'],
  ['accept-encoding', 'gzip, br'],
  ['user-agent', 'node'],
] as const;

// Captured at load: the host replaces the global `fetch` with one that calls this module.
const runtimeFetch = fetch;

/**
 * `fetch` without credentials or cache. Node was started with the system's CA certificates and the proxy settings of
 * the environment.
 */
export function netFetch(input: string | URL | Request, init: NetFetchInit = {}): Promise<Response> {
  const { lookup, onRedirect, ...rest } = init;
  if (lookup) return fetchWithLookup(new Request(input, rest), lookup, onRedirect);
  return runtimeFetch(input, input instanceof Request ? rest : { credentials: 'omit', cache: 'no-store', ...rest });
}

/** Follows redirects manually, so that every hop goes through `lookup`. */
async function fetchWithLookup(
  first: Request,
  lookup: LookupFunction,
  onRedirect: NetFetchInit['onRedirect'],
): Promise<Response> {
  const content = first.body ? new Uint8Array(await first.arrayBuffer()) : undefined;
  let { method } = first;
  let body = content;
  const headers = new Headers(first.headers);
  for (const [name, value] of DEFAULT_HEADERS) if (!headers.has(name)) headers.set(name, value);
  let url = new URL(first.url);

  for (let hop = 0; ; hop++) {
    const reply = await send(url, { method, headers, body, lookup, signal: first.signal });
    const status = reply.statusCode ?? 0;
    const { location } = reply.headers;
    if (![301, 302, 303, 307, 308].includes(status) || !location || first.redirect === 'manual') {
      return toResponse(reply, url, hop > 0);
    }
    reply.destroy();
    if (first.redirect === 'error' || hop === REDIRECT_LIMIT) {
      throw new TypeError('fetch failed', { cause: new Error(hop ? 'too many redirects' : 'unexpected redirect') });
    }
    // Many sites send raw UTF-8 in `Location`, and Node decodes headers as Latin-1.
    const next = new URL(Buffer.from(location, 'latin1').toString(), url);
    onRedirect?.({ from: url, to: next, headers });
    if (next.protocol !== 'http:' && next.protocol !== 'https:') {
      throw new TypeError('fetch failed', { cause: new Error(`redirect to ${next.protocol}`) });
    }
    if (next.origin !== url.origin) for (const name of ['authorization', 'cookie', 'host']) headers.delete(name);
    if (status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST') {
      method = 'GET';
      body = undefined;
      for (const name of ['content-type', 'content-length', 'content-encoding']) headers.delete(name);
    }
    url = next;
  }
}

interface SendOptions {
  readonly method: string;
  readonly headers: Headers;
  readonly body: Uint8Array | undefined;
  readonly lookup: LookupFunction;
  readonly signal: AbortSignal;
}

async function send(url: URL, { method, headers, body, lookup, signal }: SendOptions): Promise<IncomingMessage> {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  // Imported late, because these modules are slow to load and the first window would wait for them.
  const { request, Agent } = await (url.protocol === 'https:' ? import('node:https') : import('node:http'));
  try {
    // Node doesn't call `lookup` for IP literals or proxied connections, so check them here.
    if (isIP(host) || PROXY_VARIABLES.some(name => process.env[name])) await assertAllowed(host, lookup);
    return await new Promise<IncomingMessage>((resolve, reject) => {
      // Node only adds framing headers for methods that usually have a body.
      const length = body && { 'content-length': body.length };
      const allHeaders = { ...Object.fromEntries(headers), ...length };
      const agent = new Agent({ proxyEnv: process.env });
      request(url, { method, headers: allHeaders, lookup, signal, agent }, resolve).on('error', reject).end(body);
    });
  } catch (error) {
    if (signal.aborted) throw signal.reason;
    throw new TypeError('fetch failed', { cause: error });
  }
}

const PROXY_VARIABLES = ['https_proxy', 'HTTPS_PROXY', 'http_proxy', 'HTTP_PROXY'];
const PROXIED_LOOKUP_MS = 1000;

/**
 * A proxy resolves the name itself, where we can't check the address, so check the local DNS result first. Behind many
 * proxies local DNS fails: such a name is left to the proxy, and its TLS certificate still has to match.
 */
async function assertAllowed(host: string, lookup: LookupFunction): Promise<void> {
  const answer = new Promise<void>((allow, refuse) => {
    lookup(host, { all: true }, error => (error && error.syscall !== 'getaddrinfo' ? refuse(error) : allow()));
  });
  await withTimeout(PROXIED_LOOKUP_MS, answer, undefined);
}

// Empty bodies and compressed streams without their trailer are common, so don't treat them as errors.
const lenient = { flush: constants.Z_SYNC_FLUSH, finishFlush: constants.Z_SYNC_FLUSH };
const gunzip = () => createGunzip(lenient);
const decoders = {
  gzip: gunzip,
  'x-gzip': gunzip,
  deflate: () => createInflate(lenient),
  br: () =>
    createBrotliDecompress({
      flush: constants.BROTLI_OPERATION_FLUSH,
      finishFlush: constants.BROTLI_OPERATION_FLUSH,
    }),
};

function toResponse(reply: IncomingMessage, url: URL, redirected: boolean): Response {
  const headers = new Headers();
  for (const [name, values] of Object.entries(reply.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  const encoding = reply.headers['content-encoding']?.toLowerCase() ?? '';
  const decoder = Object.hasOwn(decoders, encoding) ? decoders[encoding as keyof typeof decoders]() : undefined;
  // A failure destroys the decoder, so it reaches the caller as an error of the body stream.
  if (decoder) void pipeline(reply, decoder).catch(() => {});
  const status = reply.statusCode ?? 0;
  const hasBody = ![101, 204, 205, 304].includes(status);
  const body = hasBody ? (Readable.toWeb(decoder ?? reply) as ReadableStream<Uint8Array>) : null;
  if (!hasBody) reply.resume();
  // The `Response` constructor rejects a status above 599, but some services send one.
  const nearest = Math.min(status, 599);
  const response = new Response(body, { status: nearest, statusText: reply.statusMessage ?? '', headers });
  // The `Response` constructor can't set these.
  Object.defineProperties(response, {
    url: { value: url.href },
    redirected: { value: redirected },
    status: { value: status },
  });
  return response;
}
