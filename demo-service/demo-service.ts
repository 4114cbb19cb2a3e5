import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { ZodError } from 'zod';
import { ExpectedError } from '#infra/errors.ts';
import { type Answer, refuse, type ServiceCall } from './http.ts';
import { ROUTES } from './routes/index.ts';
import { ServiceState } from './service-state.ts';

const MATCHERS = Object.entries(ROUTES).map(([route, handler]) => {
  const [method = '', pathname = ''] = route.split(' ');
  return { method, pattern: new URLPattern({ pathname }), handler };
});

/** A local stand-in for the Kivo service: an HTTP server on loopback with the routes that the host calls. */
export class DemoService extends ServiceState {
  readonly #server = createServer((request, response) => void this.#serve(request, response));
  #origin = '';

  /** The origin that the service listens on. */
  get url(): string {
    return this.#origin;
  }

  async listen(): Promise<this> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    this.#origin = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    return this;
  }

  async close(): Promise<void> {
    this.#server.closeAllConnections();
    await new Promise(resolve => this.#server.close(resolve));
  }

  protected answer(call: ServiceCall): Answer {
    for (const { method, pattern, handler } of MATCHERS) {
      const groups = method === call.method && pattern.exec(call.url)?.pathname.groups;
      if (!groups) continue;
      const params = Object.entries(groups).map(([name, segment]) => [name, decodeURIComponent(segment ?? '')]);
      return handler({ ...call, params: Object.fromEntries(params) }, this);
    }
    return refuse(404, 'Not found');
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { status, headers, body } = await this.#respondTo(request);
    response.writeHead(status, Object.fromEntries(headers));
    response.flushHeaders();
    // The client went away or a stream broke off. The headers are sent, so closing the connection is all that is left.
    if (body) await pipeline(body, response).catch(() => response.destroy());
    else response.end();
  }

  async #respondTo(request: IncomingMessage): Promise<Response> {
    // Web pages can reach loopback too: `Host` stops DNS rebinding, and `Origin` stops cross-site requests.
    const { host, origin = this.url } = request.headers;
    if (`http://${host}` !== this.url || origin !== this.url) return refuse(403, 'Forbidden', 'foreign_origin');
    try {
      const answer = await this.answer(await this.#parse(request));
      return answer instanceof Response ? answer : Response.json(answer);
    } catch (error) {
      if (error instanceof ExpectedError) return refuse(400, error.message, error.code);
      if ([SyntaxError, URIError, ZodError].some(type => error instanceof type))
        return refuse(400, 'Malformed request');
      if (request.complete) console.error(`[demo] ${request.method} ${request.url} failed:`, error);
      return refuse(500, 'Internal error');
    }
  }

  async #parse(request: IncomingMessage): Promise<ServiceCall> {
    const url = new URL(request.url ?? '/', this.url);
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    const body = await buffer(request);
    return {
      method: request.method ?? 'GET',
      url,
      headers: new Headers(request.headers as Record<string, string>),
      body,
      token,
      user: this.userOf(token),
      params: {},
      query: Object.fromEntries(url.searchParams),
      json: () => JSON.parse(body.toString()),
    };
  }
}
