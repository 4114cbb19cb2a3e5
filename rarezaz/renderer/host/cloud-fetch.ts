import { errorMessage } from '#base/error-message.ts';
import type { HostReply } from '#rarezaz/shared/api.ts';
import type { CloudProxyRequest } from '#rarezaz/shared/cloud.ts';
import { getRarezazBridge } from '#rarezaz/shared/invoke-host.ts';

/** The service path of a request, or null if it should go to the native `fetch`. */
export const cloudApiPath = (target: unknown): string | null =>
  typeof target === 'string' && target.startsWith('/api/') ? target : null;

/** Patches `fetch` to proxy `/api/` requests through the host, which holds the device token. */
export function installCloudFetchShim(): void {
  window.fetch = cloudFetch(window.fetch.bind(window));
}

/** Never contacted: `new Request()` needs an absolute URL. */
const PLACEHOLDER_ORIGIN = 'https://kivo.invalid';
const NULL_BODY_STATUSES = [101, 204, 205, 304];

export function cloudFetch(nativeFetch: typeof fetch): typeof fetch {
  return async (input, init) => {
    const path = cloudApiPath(input);
    if (path === null) return nativeFetch(input, init);
    const { signal } = init ?? {};
    const request = await toProxyRequest(path, init);
    if (signal?.aborted) throw abortError();
    const answer = sendThroughHost(request);
    const { status, statusText, headers, body } = await (signal ? Promise.race([answer, aborted(signal)]) : answer);
    const hasBody = !NULL_BODY_STATUSES.includes(status);
    return new Response(hasBody ? new Uint8Array(body) : null, {
      status,
      statusText,
      headers: headers.map(([name, value]) => [name, value]),
    });
  };
}

/** Builds a `Request`, so method, headers and body are normalised exactly as for a native `fetch`. */
async function toProxyRequest(path: string, init: RequestInit = {}): Promise<CloudProxyRequest> {
  const request = new Request(PLACEHOLDER_ORIGIN + path, { ...init, signal: null });
  const method = request.method.toUpperCase();
  const body = method === 'GET' || method === 'HEAD' ? new Uint8Array() : new Uint8Array(await request.arrayBuffer());
  return { method, path, headers: [...request.headers], body: body.length > 0 ? body : null };
}

/** Host errors become the `TypeError` that `fetch` throws on a network failure, which callers already handle. */
async function sendThroughHost(request: CloudProxyRequest): Promise<HostReply<'cloud.request'>> {
  try {
    return (await getRarezazBridge().invoke('cloud.request', request)) as HostReply<'cloud.request'>;
  } catch (error) {
    throw new TypeError(`Failed to fetch: ${errorMessage(error)}`, { cause: error });
  }
}

const abortError = (): DOMException => new DOMException('The operation was aborted.', 'AbortError');

const aborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(abortError()), { once: true }));
