// A loopback server that stands in for an outside service, such as a model provider.
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setImmediate } from 'node:timers/promises';
import { onTestFinished } from 'vitest';

export interface Received {
  readonly method: string;
  readonly url: string;
  readonly headers: IncomingHttpHeaders;
  readonly body: string;
}

export type Reply = (response: ServerResponse, request: Received) => unknown;

/** Answers with the replies in order, then repeats the last. Closes when the test ends. */
export async function startUpstream(...replies: Reply[]) {
  const requests: Received[] = [];
  const server = createServer(async (incoming, response) => {
    const { method = '', url = '', headers } = incoming;
    const request = { method, url, headers, body: await text(incoming) };
    const reply = replies[requests.length] ?? replies.at(-1);
    requests.push(request);
    reply?.(response, request);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url, requests, bodies: () => requests.map(({ body }) => JSON.parse(body)) };
}

export const plainReply =
  (body: string | Uint8Array, status = 200, headers: Record<string, string> = {}): Reply =>
  response =>
    response.writeHead(status, headers).end(body);

export const jsonReply = (body: unknown, status = 200): Reply =>
  plainReply(JSON.stringify(body), status, { 'content-type': 'application/json' });

/** An Anthropic message that used 100 input and 20 output tokens. */
export const messageReply = (...content: object[]): Reply =>
  jsonReply({ type: 'message', role: 'assistant', content, usage: { input_tokens: 100, output_tokens: 20 } });

type Frame = string | Readonly<Record<string, unknown>>;

/** Encodes frames as server-sent events, each named after its `type`. */
export const encodeEvents = (frames: readonly Frame[]): string =>
  frames
    .map(frame => {
      if (typeof frame === 'string') return `data: ${frame}\n\n`;
      return `${frame.type ? `event: ${frame.type}\n` : ''}data: ${JSON.stringify(frame)}\n\n`;
    })
    .join('');

/** Sends an event stream in pieces of `pieceBytes()` bytes, wherever that cuts it. */
export const eventReply =
  (frames: readonly Frame[], pieceBytes = () => Number.POSITIVE_INFINITY): Reply =>
  async response => {
    response.writeHead(200, { 'content-type': 'Text/Event-Stream; charset=utf-8' });
    for (let rest = Buffer.from(encodeEvents(frames)); rest.length > 0; await setImmediate()) {
      const size = pieceBytes();
      response.write(rest.subarray(0, size));
      rest = rest.subarray(size);
    }
    response.end();
  };
