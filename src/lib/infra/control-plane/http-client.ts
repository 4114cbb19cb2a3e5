import { fieldAt } from '#base/records.ts';
import { markAppError, markExpected } from '#infra/errors.ts';
import type { ControlPlane, Frame } from '#platform/operations/control-plane.ts';
import { splitStream } from '#platform/runtime/transport/split-stream.ts';
import { CONTROL_BASE_PATH, CONTROL_TOKEN_HEADER, type ControlRoute, routedClass } from './routes.ts';

interface ControlRequest {
  readonly method: 'POST';
  readonly headers: Record<string, string>;
  readonly body: string;
}

/** Performs one HTTP request. */
export type Transport = (url: string, request: ControlRequest) => Promise<Response>;

interface Client {
  call(route: ControlRoute, args: readonly unknown[]): unknown;
}

/** HTTP client for a remote control plane. */
export class HttpControlPlaneClient
  extends routedClass<Client>((client, route, args) => client.call(route, args))
  implements ControlPlane
{
  readonly #baseUrl: string;
  readonly #token: string | undefined;
  readonly #transport: Transport;

  constructor(baseUrl: string, token?: string, transport: Transport = fetchWithoutTimeout) {
    super();
    this.#baseUrl = baseUrl;
    this.#token = token;
    this.#transport = transport;
  }

  call({ route, body, extract = response => response, stream }: ControlRoute, args: readonly unknown[]): unknown {
    const sent = body ? Object.fromEntries(body.map((name, index) => [name, args[index]])) : args[0];
    return stream
      ? this.#frames(route, sent)
      : this.#post(route, sent).then(async reply => extract(await reply.json()));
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

  /** Parses newline-delimited JSON. An error line ends the stream by throwing. */
  async *#frames(route: string, sent: unknown): AsyncGenerator<Frame> {
    const { body } = await this.#post(route, sent);
    if (!body) return;
    for await (const line of splitStream(body, '\n', { keepLast: true })) {
      if (line.trim() === '') continue;
      const frame: unknown = JSON.parse(line);
      if (typeof frame !== 'object' || frame === null) throw new Error('control plane sent a line that is no frame');
      if (isStreamError(frame)) throw new Error(String(fieldAt(frame, '__cp_error')));
      yield frame as Frame;
    }
  }
}

/** Node's `fetch` gives up on a server that sends nothing for 5 minutes. A run or an agent's turn may take longer. */
async function fetchWithoutTimeout(url: string, request: ControlRequest): Promise<Response> {
  // Imported late, because it is slow to load.
  const { fetch, getGlobalDispatcher } = await import('undici');
  const dispatcher = getGlobalDispatcher().compose(
    dispatch => (options, handler) => dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler),
  );
  return (await fetch(url, { ...request, dispatcher })) as unknown as Response;
}

/** Whether a stream line reports an error. The marker is the same for every kind of turn. */
export const isStreamError = (frame: object): boolean => Object.hasOwn(frame, '__cp_error');

async function errorFrom(response: Response): Promise<Error> {
  // An error body need not be JSON (a proxy's HTML page); the status is reported instead.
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

/** A cloud deployment's binding to another of its services. */
export interface ServiceBinding {
  fetch(request: Request): Promise<Response>;
}

export function controlPlaneFromBinding(binding: ServiceBinding, token: string | undefined): HttpControlPlaneClient {
  // The binding does the routing; the host name only makes the URL valid.
  return new HttpControlPlaneClient('https://control.internal', token, (url, request) =>
    binding.fetch(new Request(url, request)),
  );
}
