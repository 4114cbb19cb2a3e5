import { isIP, type LookupFunction } from 'node:net';
import { withTimeout } from '#base/with-timeout.ts';

export interface NetFetchInit extends RequestInit {
  /** Replaces the system's DNS lookup. It can reject an address before a connection is opened. */
  readonly lookup?: LookupFunction;
  /** Called before each request, redirects included. Throws to refuse it; may remove headers. Requires `lookup`. */
  readonly onRequest?: (url: URL, headers: Headers) => void;
}

// Captured at load: the host replaces the global `fetch` with one that calls this module.
const runtimeFetch = fetch;

/**
 * `fetch` without credentials or cache. Node was started with the system's CA certificates and the proxy settings of
 * the environment.
 */
export function netFetch(input: string | URL | Request, init: NetFetchInit = {}): Promise<Response> {
  const { lookup, onRequest, ...rest } = init;
  if (lookup) return fetchWithLookup(new Request(input, rest), lookup, onRequest);
  return runtimeFetch(input, input instanceof Request ? rest : { credentials: 'omit', cache: 'no-store', ...rest });
}

async function fetchWithLookup(
  input: Request,
  lookup: LookupFunction,
  onRequest: NetFetchInit['onRequest'],
): Promise<Response> {
  // Imported late, because it is slow to load and the first window would wait for it.
  const { EnvHttpProxyAgent, fetch } = await import('undici');
  const agent = new EnvHttpProxyAgent({ connect: { lookup } });
  const dispatcher = agent.compose(dispatch => (options, handler) => {
    // Not resolved against the origin: a path that begins with "//" would replace the host.
    const url = new URL(new URL(String(options.origin)).origin + options.path);
    const headers = new Headers(options.headers as Record<string, string>);
    onRequest?.(url, headers);
    const allowed = { ...options, headers: Object.fromEntries(headers) };
    const host = url.hostname.replace(/^\[|\]$/g, '');
    // Nobody calls `lookup` for IP literals and proxied connections, so check them here.
    if (!isIP(host) && !PROXY_VARIABLES.some(name => process.env[name])) return dispatch(allowed, handler);
    assertAllowed(host, lookup).then(
      () => dispatch(allowed, handler),
      error => handler.onResponseError?.(undefined as never, error),
    );
    return true;
  });
  const { url, method, redirect, signal } = input;
  const body = input.body && (await input.bytes());
  try {
    const headers = Object.fromEntries(input.headers);
    const response = await fetch(url, { method, headers, redirect, signal, body, dispatcher });
    return response as unknown as Response;
  } finally {
    // Waits for the body to be read.
    void agent.close();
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
