import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { escapeHtml } from '#base/escape-html.ts';
import type { ResponseHeaderHook, SchemeAnswer, SchemeHandler, ShellPage } from '../desktop-shell.ts';

/**
 * The origin of the host's pages. The shell intercepts every request to it; none reaches the network. Chromium titles a
 * loading window after the hostname, and can't restore its bounds if that has a dot.
 */
export const OWN_ORIGIN = 'https://kivo-rarezaz';

/** Where the host's pages come from. */
export type PageSource =
  | { readonly folder: string }
  /** Origin of a dev server. It replaces the host's own origin in every check. */
  | { readonly server: string };

export interface HostResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array;
}

/**
 * The default CSP, until the host sets its own. srcdoc and blob frames inherit the page's origin and could reach its
 * bridge, but they also inherit this policy, so only the host's scripts run in them.
 */
const DEFAULT_CSP = "script-src 'self'; object-src 'none'; base-uri 'self'";

const MIME_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.map': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** Cap on a Range response: playback starts only after a whole response has arrived. */
const MAX_RANGE_BYTES = 4_000_000;

/** Serves the host's own URLs: its pages and its custom schemes. */
export class HostUrls {
  readonly origin: string;
  readonly schemes = new Map<string, SchemeHandler | undefined>();
  responseHeaders: ResponseHeaderHook = (_url, headers) => headers;
  readonly #source: PageSource;

  constructor(source: PageSource) {
    this.#source = source;
    this.origin = 'server' in source ? new URL(source.server).origin : OWN_ORIGIN;
  }

  /** Whether a dev server serves the host's pages. */
  get usesDevServer(): boolean {
    return 'server' in this.#source;
  }

  isOwn(url: string): boolean {
    return url.startsWith(`${this.origin}/`);
  }

  /** Whether a window may navigate to the URL. Only the index page qualifies, not other files of the origin. */
  isPage(url: string): boolean {
    return this.isOwn(url) && /^\/(index\.html)?$/.test(new URL(url).pathname);
  }

  /** The custom-scheme URL that this URL is or maps to, if any. */
  toSchemeUrl(url: string): string | undefined {
    const { protocol, pathname, search } = new URL(url);
    if (this.schemes.has(protocol.slice(0, -1))) return url;
    const [, scheme, rest] = /^\/~([^/]+)\/(.*)$/.exec(pathname) ?? [];
    return this.isOwn(url) && scheme && this.schemes.has(scheme) ? `${scheme}://${rest}${search}` : undefined;
  }

  /** The inverse of `toSchemeUrl`. */
  toWebUrl(schemeUrl: string): string {
    return schemeUrl.replace(/^([^:]+):\/\//, `${this.origin}/~$1/`);
  }

  /** The index page, with the window's title in its <title>. */
  async page(url: string, title: string): Promise<HostResponse> {
    const response = await this.file(url);
    const html = Buffer.from(response.body).toString();
    return { ...response, body: Buffer.from(html.replace(/(?<=<title>).*?(?=<\/title>)/s, () => escapeHtml(title))) };
  }

  async file(url: string): Promise<HostResponse> {
    if (!('folder' in this.#source)) throw new Error(`The development server answers for ${url}`);
    // The URL parser has already removed ".." segments, including percent-encoded ones.
    const path = this.isPage(url) ? 'index.html' : new URL(url).pathname;
    try {
      const body = await readFile(join(this.#source.folder, path));
      const headers = {
        'Content-Type': MIME_TYPES[extname(path)] ?? 'application/octet-stream',
        'Content-Security-Policy': DEFAULT_CSP,
      };
      return { status: 200, headers: this.responseHeaders(url, headers), body };
    } catch {
      const text = this.isPage(url) ? 'This program was moved while it ran. Quit it and start it again.' : 'not found';
      return { status: 404, headers: this.responseHeaders(url, {}), body: Buffer.from(text) };
    }
  }

  async schemeResponse(address: string, page: ShellPage, range: string | undefined): Promise<HostResponse> {
    const scheme = address.slice(0, address.indexOf(':'));
    const response = (await this.schemes.get(scheme)?.({ url: address, page })) ?? { status: 404 };
    const { status, headers, body } = sliceRange(response, range);
    // An HTML file of an app must never run with the host's origin.
    return {
      status,
      headers: this.responseHeaders(address, { ...headers, 'Content-Security-Policy': 'sandbox' }),
      body,
    };
  }
}

/**
 * Answers a Range request, which media players need for seeking. They request the rest of a capped range themselves.
 */
export function sliceRange(response: SchemeAnswer, range: string | undefined): HostResponse {
  const { status, headers: originalHeaders = {} } = response;
  const body = typeof response.body === 'string' ? Buffer.from(response.body) : (response.body ?? new Uint8Array());
  if (status !== 200) return { status, headers: originalHeaders, body };
  const headers: Record<string, string> = { ...originalHeaders, 'Accept-Ranges': 'bytes' };
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  if (!first && !last) return { status, headers, body };

  const start = first ? Number(first) : Math.max(0, body.length - Number(last));
  const requestedEnd = first && last ? Number(last) + 1 : body.length;
  const end = Math.min(requestedEnd, start + MAX_RANGE_BYTES, body.length);
  if (start >= end) {
    return { status: 416, headers: { 'Content-Range': `bytes */${body.length}` }, body: new Uint8Array() };
  }
  for (const name of Object.keys(headers)) if (name.toLowerCase() === 'content-length') delete headers[name];
  headers['Content-Range'] = `bytes ${start}-${end - 1}/${body.length}`;
  headers['Content-Length'] = String(end - start);
  return { status: 206, headers, body: body.subarray(start, end) };
}
