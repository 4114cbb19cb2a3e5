import type { BrowserWindow } from './browser-window.ts';
import type { HostResponse, HostUrls } from './host-urls.ts';
import type { PausedRequest } from './protocol.ts';

/** While the browser takes a response in, no window reacts: more than a second for this many bytes. */
const MAX_RESPONSE_BYTES = 70_000_000;

/** What pages may use an app's files for. Anything else could run them, since they come from the pages' own origin. */
const ASSET_USES: ReadonlySet<string> = new Set(['Image', 'Media', 'Fetch', 'XHR']);

type Send = <Result>(method: string, params: object) => Promise<Result>;

/** Answers intercepted requests, and keeps windows from navigating away from the host's page. */
export class RequestInterceptor {
  readonly #urls: HostUrls;
  readonly #send: Send;

  constructor(urls: HostUrls, send: Send) {
    this.#urls = urls;
    this.#send = send;
  }

  /** `window` is set for requests of a top-level frame, not for those of iframes. */
  async answer(paused: PausedRequest, window: BrowserWindow | undefined): Promise<void> {
    const { requestId, resourceType, request } = paused;
    if (resourceType === 'Document' && window) return this.#navigate(paused, window);
    const { url } = request;
    const address = this.#urls.toSchemeUrl(url);
    if (!address && !this.#urls.isOwn(url)) return this.#send('Fetch.continueRequest', { requestId });
    // A same-origin iframe could reach the page's bridge.
    if (!window || (address && !ASSET_USES.has(resourceType))) return this.refuse(requestId);
    // The media player follows up on a partial response only for http(s) URLs.
    if (address === url && resourceType === 'Media') return this.redirect(requestId, this.#urls.toWebUrl(address));
    await this.#fulfill(
      requestId,
      address
        ? await this.#urls.schemeResponse(address, window.page, request.headers.Range ?? request.headers.range)
        : await this.#urls.file(url),
    );
  }

  redirect(requestId: string, address: string): Promise<void> {
    return this.#fulfill(requestId, { status: 302, headers: { Location: address }, body: new Uint8Array() });
  }

  /** 'Aborted' keeps the current page; any other reason shows an error page. */
  refuse(requestId: string): Promise<void> {
    return this.#send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  /** Decides whether a window's top-level navigation may proceed. */
  async #navigate(paused: PausedRequest, window: BrowserWindow): Promise<void> {
    const { requestId, request, responseStatusCode: status } = paused;
    const { url } = request;
    const current = window.address.replace(/#.*/s, '');
    if (!this.#urls.isPage(url)) {
      await this.refuse(requestId);
      window.reportLink(url);
    } else if (url !== current && window.options.mayNavigate?.(url) === false) {
      await this.refuse(requestId);
    } else if (!this.#urls.usesDevServer) {
      window.address = url;
      await this.#fulfill(requestId, await this.#urls.page(url, window.options.title));
    } else if (status === undefined) {
      window.address = url;
      await this.#send('Fetch.continueRequest', { requestId, interceptResponse: true });
    } else {
      await this.#fulfill(requestId, await this.#devServerResponse(paused, status));
    }
  }

  /** Re-serves the dev server's response with the host's headers. Editing them in place is too late for the CSP. */
  async #devServerResponse(
    { requestId, request, responseHeaders = [] }: PausedRequest,
    status: number,
  ): Promise<HostResponse> {
    const originalHeaders = Object.fromEntries(responseHeaders.map(({ name, value }) => [name, value]));
    const { body, base64Encoded } = await this.#send<{ readonly body: string; readonly base64Encoded: boolean }>(
      'Fetch.getResponseBody',
      { requestId },
    );
    return {
      status,
      headers: this.#urls.responseHeaders(request.url, originalHeaders),
      body: Buffer.from(body, base64Encoded ? 'base64' : 'utf8'),
    };
  }

  async #fulfill(requestId: string, { status, headers, body }: HostResponse): Promise<void> {
    if (body.byteLength > MAX_RESPONSE_BYTES) return this.refuse(requestId);
    await this.#send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body,
    });
  }
}
