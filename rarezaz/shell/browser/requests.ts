import type { Addresses, Answer } from './addresses.ts';
import type { BrowserWindow } from './browser-window.ts';
import type { PausedRequest } from './protocol.ts';

/** A message of 100 MB ends the browser, and a third comes on top of the bytes. */
const MAX_ANSWER = 70_000_000;

type Send = <Result>(method: string, params: object) => Promise<Result>;

/** Answers what pages load from the host, and keeps windows on the host's pages. */
export class Requests {
  readonly #addresses: Addresses;
  readonly #send: Send;

  constructor(addresses: Addresses, send: Send) {
    this.#addresses = addresses;
    this.#send = send;
  }

  /** `window` is the one whose own page asks; embedded frames have none. */
  async answer(paused: PausedRequest, window: BrowserWindow | undefined): Promise<void> {
    const { requestId, resourceType, request } = paused;
    if (resourceType === 'Document' && window) return this.#navigate(paused, window);
    const { url } = request;
    const address = this.#addresses.schemeAddress(url);
    if (!address && !this.#addresses.isOwn(url)) return this.#send('Fetch.continueRequest', { requestId });
    // A frame with the page's own origin would reach the page's bridge.
    if (!window) return this.refuse(requestId);
    // Only at a web address does the player know how to go on after a part.
    if (address === url && resourceType === 'Media')
      return this.redirect(requestId, this.#addresses.webAddress(address));
    await this.#fulfil(
      requestId,
      address
        ? await this.#addresses.schemeAnswer(address, request.headers.Range ?? request.headers.range)
        : await this.#addresses.file(url),
    );
  }

  redirect(requestId: string, address: string): Promise<void> {
    return this.#fulfil(requestId, { status: 302, headers: { Location: address }, body: new Uint8Array() });
  }

  /** The page stays as it is; any other reason would show an error page. */
  refuse(requestId: string): Promise<void> {
    return this.#send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  /** Decides what a window's own page may load. */
  async #navigate(paused: PausedRequest, window: BrowserWindow): Promise<void> {
    const { requestId, request, responseStatusCode: status } = paused;
    const { url } = request;
    const current = window.address.replace(/#.*/s, '');
    if (!this.#addresses.isPage(url)) {
      await this.refuse(requestId);
      window.leaveFor(url);
    } else if (url !== current && window.options.mayNavigate?.(url) === false) {
      await this.refuse(requestId);
    } else if (!this.#addresses.isServed) {
      window.address = url;
      await this.#fulfil(requestId, await this.#addresses.page(url, window.options.title));
    } else if (status === undefined) {
      window.address = url;
      await this.#send('Fetch.continueRequest', { requestId, interceptResponse: true });
    } else {
      await this.#fulfil(requestId, await this.#served(paused, status));
    }
  }

  /** The development server's answer, under the host's policy: the browser has read that of the answer itself already. */
  async #served({ requestId, request, responseHeaders = [] }: PausedRequest, status: number): Promise<Answer> {
    const given = Object.fromEntries(responseHeaders.map(({ name, value }) => [name, value]));
    const { body, base64Encoded } = await this.#send<{ readonly body: string; readonly base64Encoded: boolean }>(
      'Fetch.getResponseBody',
      { requestId },
    );
    return {
      status,
      headers: this.#addresses.responseHeaders(request.url, given),
      body: Buffer.from(body, base64Encoded ? 'base64' : 'utf8'),
    };
  }

  async #fulfil(requestId: string, { status, headers, body }: Answer): Promise<void> {
    if (body.byteLength > MAX_ANSWER) return this.refuse(requestId);
    await this.#send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
    });
  }
}
