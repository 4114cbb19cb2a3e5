import { DemoService } from '#demo-service/demo-service.ts';
import type { Answer, Handler, ServiceCall } from '#demo-service/http.ts';
import { createScripts } from '#demo-service/scripted/scripts.ts';
import type { Scripts } from '#demo-service/service-state.ts';
import { compareSemver } from '#platform/dsl/compatibility/host-version.ts';

/** A handler that drops the connection after the headers. */
export const dropConnection: Handler = () =>
  new Response(new ReadableStream({ pull: body => body.error(new Error('dropped')) }));

/** Answers as the demo service does, but breaks the connection off at some time after the response has begun. */
export const breakOff =
  (route: Handler | undefined, when: Promise<unknown>): Handler =>
  async (call, service) => {
    const response = await route?.(call, service);
    const { body, headers } = response as Response;
    const breaking = new TransformStream({ start: stream => void when.then(() => stream.error('cut')) });
    return new Response(body?.pipeThrough(breaking), { headers });
  };

/** The demo service with scripted AI, plus what only tests need: recorded calls and forced responses. */
export class CloudService extends DemoService {
  declare readonly scripts: Scripts;
  /** Every request, oldest first. */
  readonly calls: ServiceCall[] = [];
  /** Older hosts get a 426. */
  requiredHostVersion = '1.0.0';
  readonly #overrides = new Map<string, Handler>();

  static start(): Promise<CloudService> {
    return new CloudService({ scripts: createScripts() }).listen();
  }

  /** The results that hosts sent for agents' device tool calls. */
  get toolAnswers(): unknown[] {
    return this.calls.filter(({ url }) => url.pathname === '/api/agent/tool-result').map(call => call.json());
  }

  /** Overrides a path for every method. Without a handler, restores the normal route. */
  answerWith(path: string, handler?: Handler): void {
    if (handler) this.#overrides.set(path, handler);
    else this.#overrides.delete(path);
  }

  protected override answer(call: ServiceCall): Answer {
    this.calls.push(call);
    const hostVersion = call.headers.get('x-kivo-host-version');
    if (hostVersion && compareSemver(hostVersion, this.requiredHostVersion) < 0) {
      return Response.json({ minHostVersion: this.requiredHostVersion }, { status: 426 });
    }
    return this.#overrides.get(call.url.pathname)?.(call, this) ?? super.answer(call);
  }
}
