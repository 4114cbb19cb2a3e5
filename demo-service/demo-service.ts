import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { ZodError } from 'zod';
import { ExpectedError } from '#infra/errors.ts';
import { type Answer, refuse, type ServiceCall } from './http.ts';
import { isFromOwnUser } from './own-user.ts';
import { ROUTES } from './routes/index.ts';
import { ServiceState } from './service-state.ts';

const MATCHERS = Object.entries(ROUTES).map(([route, handler]) => {
  const [method = '', pathname = ''] = route.split(' ');
  return { method, pattern: new URLPattern({ pathname }), handler };
});

const MAX_BODY_BYTES = 64 * 1024 * 1024;

/** A local stand-in for the Kivo service: an HTTP server on loopback with the routes that the host calls. */
export class DemoService extends ServiceState {
  readonly #server = createServer((request, response) => void this.#serve(request, response));
  /** Whether each connection comes from this user, who alone may use the service. */
  readonly #isOwn = new WeakMap<Socket, Promise<boolean>>();
  #origin = '';

  /** The origin that the service listens on. */
  get url(): string {
    return this.#origin;
  }

  async listen(): Promise<this> {
    this.#server.on('connection', socket => this.#isOwn.set(socket, isFromOwnUser(socket)));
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
    if (!(await this.#isOwn.get(request.socket))) return refuse(403, 'Forbidden', 'foreign_user');
    try {
      const body = await readBody(request);
      if (!body) return refuse(413, 'The request is too large');
      const answer = await this.answer(this.#parse(request, body));
      return answer instanceof Response ? answer : Response.json(answer);
    } catch (error) {
      if (error instanceof ExpectedError) return refuse(400, error.message, error.code);
      if ([SyntaxError, URIError, ZodError].some(type => error instanceof type))
        return refuse(400, 'Malformed request');
      if (request.complete) console.error(`[demo] ${request.method} ${request.url} failed:`, error);
      return refuse(500, 'Internal error');
    }
  }

  #parse(request: IncomingMessage, body: Buffer): ServiceCall {
    const url = new URL(request.url ?? '/', this.url);
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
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

/** Undefined if the body is too large. Its rest is then discarded unread. */
async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
  const chunks: Buffer[] = [];
  let room = MAX_BODY_BYTES;
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    room -= chunk.length;
    if (room < 0) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
