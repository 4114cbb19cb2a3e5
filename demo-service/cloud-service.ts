import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { compareSemver } from '#platform/dsl/compatibility/host-version.ts';
import { refuse } from './refuse.ts';
import { type Answer, type Handler, ROUTES, type ServiceCall } from './routes.ts';
import { ServiceData } from './service-data.ts';

/**
 * The service, as far as a host sees it: a real HTTP server with accounts, apps, packages, operations and streams. Tests
 * put data in, play its moods and look at what arrived; development runs the host against it.
 */
export class CloudService extends ServiceData {
  /** What arrived, oldest first. */
  readonly calls: ServiceCall[] = [];
  /** Hosts below this version are told to update. */
  requiredHostVersion = '1.0.0';
  readonly #moods = new Map<string, Handler>();
  readonly #server: Server;

  private constructor(server: Server) {
    super();
    this.#server = server;
  }

  static async start(port = 0): Promise<CloudService> {
    const server = createServer((request, response) => void service.#serve(request, response));
    const service = new CloudService(server);
    await new Promise<void>(listening => server.listen(port, '127.0.0.1', listening));
    return service;
  }

  async close(): Promise<void> {
    this.#server.closeAllConnections();
    await new Promise(closed => this.#server.close(closed));
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** Answers a path, whatever the method, by `answer` from now on; without one, in its own way again. */
  answerWith(path: string, answer?: Handler): void {
    if (answer) this.#moods.set(path, answer);
    else this.#moods.delete(path);
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const answer = await this.#answer(await this.#read(request));
      response.writeHead(answer.status, Object.fromEntries(answer.headers));
      response.flushHeaders();
      if (answer.body) await pipeline(answer.body, response);
      else response.end();
    } catch {
      // A host that went away, or a script that breaks the connection.
      response.destroy();
    }
  }

  async #read(request: IncomingMessage): Promise<ServiceCall> {
    const headers = new Headers(request.headers as Record<string, string>);
    const body = await buffer(request);
    const call = {
      method: request.method ?? 'GET',
      url: new URL(request.url ?? '/', this.url),
      headers,
      body,
      user: this.userOf(headers.get('authorization')?.replace('Bearer ', '') ?? ''),
      params: {},
      json: <T>(): T => JSON.parse(body.toString()),
    };
    this.calls.push(call);
    return call;
  }

  async #answer(call: ServiceCall): Promise<Response> {
    const hostVersion = call.headers.get('x-kivo-host-version');
    if (hostVersion && compareSemver(hostVersion, this.requiredHostVersion) < 0) {
      return Response.json({ minHostVersion: this.requiredHostVersion }, { status: 426 });
    }
    const answer = await (this.#moods.get(call.url.pathname)?.(call, this) ?? this.#route(call));
    return answer instanceof Response ? answer : Response.json(answer);
  }

  #route(call: ServiceCall): Answer {
    for (const { method, pattern, handler } of ROUTES) {
      const groups = method === call.method && pattern.exec(call.url)?.pathname.groups;
      if (!groups) continue;
      const params = Object.fromEntries(
        Object.entries(groups).map(([name, segment]) => [name, decodeURIComponent(segment ?? '')]),
      );
      return handler({ ...call, params }, this);
    }
    return refuse(404, 'Not found');
  }
}
