import type { HostReply } from '#rarezaz/shared/api.ts';
import type { CloudProxyRequest } from '#rarezaz/shared/cloud.ts';
import { getRarezazBridge } from '#rarezaz/shared/invoke-host.ts';

/** The path on the service that a request means, or null for a request that goes where it says. */
export const cloudApiPath = (target: unknown): string | null =>
  typeof target === 'string' && target.startsWith('/api/') ? target : null;

/** Sends the page's requests for the service's own paths by way of the host, which holds the sign-in. */
export function installCloudFetchShim(): void {
  window.fetch = cloudFetch(window.fetch.bind(window));
}

/** Never contacted: an address needs an origin to be read. */
const NOWHERE = 'https://kivo.invalid';
const NULL_BODY_STATUSES = [101, 204, 205, 304];

export function cloudFetch(before: typeof fetch): typeof fetch {
  return async (input, init) => {
    const path = cloudApiPath(input);
    if (path === null) return before(input, init);
    const { signal } = init ?? {};
    const request = await toProxyRequest(path, init);
    if (signal?.aborted) throw abortError();
    const answer = ask(request);
    const { status, statusText, headers, body } = await (signal ? Promise.race([answer, aborted(signal)]) : answer);
    const hasBody = !NULL_BODY_STATUSES.includes(status);
    return new Response(hasBody ? new Uint8Array(body) : null, {
      status,
      statusText,
      headers: headers.map(([name, value]) => [name, value]),
    });
  };
}

/** Lets the browser settle method, headers and body as it does for its own requests. */
async function toProxyRequest(path: string, init: RequestInit = {}): Promise<CloudProxyRequest> {
  const request = new Request(NOWHERE + path, { ...init, signal: null });
  const method = request.method.toUpperCase();
  const body = method === 'GET' || method === 'HEAD' ? new Uint8Array() : new Uint8Array(await request.arrayBuffer());
  return { method, path, headers: [...request.headers], body: body.length > 0 ? body : null };
}

/** A refusal of the host looks like a network that can't be reached, which every caller knows how to take. */
async function ask(request: CloudProxyRequest): Promise<HostReply<'cloud.request'>> {
  try {
    return (await getRarezazBridge().invoke('cloud.request', request)) as HostReply<'cloud.request'>;
  } catch (error) {
    throw new TypeError(`Failed to fetch: ${error instanceof Error ? error.message : error}`);
  }
}

const abortError = (): DOMException => new DOMException('The operation was aborted.', 'AbortError');

const aborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(abortError()), { once: true }));
