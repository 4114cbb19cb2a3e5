import { fieldAt } from '#base/records.ts';
import { markAppError, markExpected } from '#infra/errors.ts';
import type { ControlPlane, Frame } from '#platform/operations/control-plane.ts';
import { piecesOf } from '#platform/runtime/transport/text-stream.ts';
import { CONTROL_BASE_PATH, CONTROL_TOKEN_HEADER, type ControlRoute, routedClass } from './routes.ts';

/** Performs one HTTP request. */
export type Transport = (url: string, request: RequestInit) => Promise<Response>;

interface Client {
  call(route: ControlRoute, args: readonly unknown[]): unknown;
}

/** The client of a control plane that runs somewhere else. */
export class HttpControlPlaneClient
  extends routedClass<Client>((client, route, args) => client.call(route, args))
  implements ControlPlane
{
  readonly #baseUrl: string;
  readonly #token: string | undefined;
  readonly #transport: Transport;

  constructor(baseUrl: string, token?: string, transport: Transport = (url, request) => fetch(url, request)) {
    super();
    this.#baseUrl = baseUrl;
    this.#token = token;
    this.#transport = transport;
  }

  call({ route, body, take = answer => answer, stream }: ControlRoute, args: readonly unknown[]): unknown {
    const sent = body ? Object.fromEntries(body.map((name, index) => [name, args[index]])) : args[0];
    return stream ? this.#frames(route, sent) : this.#post(route, sent).then(async reply => take(await reply.json()));
  }

  async #post(route: string, body: unknown): Promise<Response> {
    const response = await this.#transport(this.#baseUrl + CONTROL_BASE_PATH + route, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(this.#token && { [CONTROL_TOKEN_HEADER]: this.#token }),
      },
      body: JSON.stringify(body ?? {}),
    });
    if (!response.ok) throw await errorFrom(response);
    return response;
  }

  /** One JSON object for each line. A line that holds an error ends the stream with it. */
  async *#frames(route: string, sent: unknown): AsyncGenerator<Frame> {
    const { body } = await this.#post(route, sent);
    if (!body) return;
    for await (const line of piecesOf(body, '\n', { keepLast: true })) {
      if (line.trim() === '') continue;
      const frame: unknown = JSON.parse(line);
      if (typeof frame !== 'object' || frame === null) throw new Error('control plane sent a line that is no frame');
      if (isStreamError(frame)) throw new Error(String(fieldAt(frame, '__cp_error')));
      yield frame as Frame;
    }
  }
}

/** Whether a line of a stream tells of a failure, in the streams of all kinds of turns. */
export const isStreamError = (frame: object): boolean => Object.hasOwn(frame, '__cp_error');

async function errorFrom(response: Response): Promise<Error> {
  const body: unknown = await response.json().catch(() => undefined);
  const text = (name: string) => {
    const value = fieldAt(body, name);
    return typeof value === 'string' && value !== '' ? value : undefined;
  };
  const error: Error & { code?: string } = new Error(text('error') ?? `control plane ${response.status}`);
  const code = text('code');
  if (code) error.code = code;
  if (response.status !== 422) return error;
  return text('errorClass') === 'app' ? markAppError(error) : markExpected(error);
}

/** What a cloud deployment binds: another service of its own. */
export interface ServiceBinding {
  fetch(request: Request): Promise<Response>;
}

export function controlPlaneFromBinding(binding: ServiceBinding, token: string | undefined): HttpControlPlaneClient {
  // The binding leads to the service by itself; the host's name is only there to make an address.
  return new HttpControlPlaneClient('https://control.internal', token, (url, request) =>
    binding.fetch(new Request(url, request)),
  );
}
