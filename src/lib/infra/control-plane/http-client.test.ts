/*
 * These tests run the HTTP client against a real server on the loopback interface, which records
 * each request and plays back a prepared answer. A test sets `answer`, calls the client and then
 * inspects `received`. Both are shared, so the tests must run one after another. The last one
 * checks which control plane a process selects, which depends on module state and environment
 * variables that it has to restore.
 */
import { createServer, type IncomingHttpHeaders, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { installKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { classifyError } from '#infra/errors.ts';
import { startUpstream } from '#test/fakes/upstream.ts';
import { getControlPlane, installLocalControlPlane } from './control-plane.ts';
import { HttpControlPlaneClient } from './http-client.ts';
import { LocalControlPlane } from './local/local-control-plane.ts';

let server: Server;
let url: string;
/**
 * Holds the latest request only, as each one overwrites it.
 */
let received: { url?: string; headers: IncomingHttpHeaders; body: unknown };
let answer: { status?: number; pieces: readonly (string | Uint8Array)[] };

beforeAll(async () => {
  server = createServer(async (request, response) => {
    // Throws on an empty body, so even calls without arguments must send JSON such as `{}`.
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
    received = { url: request.url ?? '', headers: request.headers, body };
    response.writeHead(answer.status ?? 200);
    for (const piece of answer.pieces) {
      response.write(piece);
      // The pause lets the pieces arrive as separate chunks instead of being merged into one.
      await sleep(5);
    }
    response.end();
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => {
  answer = { pieces: ['{}'] };
});

/**
 * A string goes out unserialized, which allows answers that aren't JSON.
 */
const reply = (body: unknown, status = 200) => {
  answer = { status, pieces: [typeof body === 'string' ? body : JSON.stringify(body)] };
};
const request = { tenantId: 't', appId: 'a', operationName: 'o', params: 1, ctx: {} };

test("calls send their arguments and the token, and return the route's result", async () => {
  const client = new HttpControlPlaneClient(url, 'secret');
  reply({ value: 3 });
  expect(await client.execOp(request)).toBe(3);
  expect(received).toMatchObject({ url: '/__control/v1/op/exec', body: request });
  expect(received.headers).toMatchObject({ 'content-type': 'application/json', 'x-kivo-control-token': 'secret' });
  // One answer carries the fields for both of the next calls.
  reply({ live: true, ok: true });
  expect(await client.builderTurnIsLive('t', 'a', 's')).toBe(true);
  expect(await client.answerSkillBuilderQuestion('t', 'k', 's', 'q', [1])).toBe(true);
  expect(received.body).toEqual({ tenantId: 't', skillId: 'k', sessionId: 's', questionId: 'q', answers: [1] });
  // With no fields in the answer, the client must fall back to "not delivered".
  reply({});
  expect(await client.answerAgentToolCall('t', 'a', {})).toEqual({ delivered: false, reason: 'no_turn' });
  expect(await client.stopAllAgents()).toBeUndefined();
  expect(received).toMatchObject({ url: '/__control/v1/agents/stop-all', body: {} });
  // An empty token counts as none: the header is left out, not sent empty.
  await new HttpControlPlaneClient(url, '').stopAllAgents();
  expect(received.headers).not.toHaveProperty('x-kivo-control-token');
});

test('errors keep the class and code from the response', async () => {
  const client = new HttpControlPlaneClient(url);
  const failure = async (body: unknown, status: number) => {
    reply(body, status);
    const error = await client.execOp(request).catch(reason => reason);
    const { message, code } = error as NodeJS.ErrnoException;
    return [classifyError(error), message, code];
  };
  const error = { error: 'no', code: 'operation_access_denied' };
  // Without an `errorClass`, a 422 counts as expected. A 500 is a platform error even if its body
  // claims `app`.
  expect(await failure(error, 422)).toEqual(['expected', 'no', 'operation_access_denied']);
  expect(await failure({ ...error, errorClass: 'app' }, 422)).toEqual(['app', 'no', 'operation_access_denied']);
  expect(await failure({ error: 'no', errorClass: 'app' }, 500)).toEqual(['platform', 'no', undefined]);
  // With no JSON to take a message from, the status supplies it.
  expect(await failure('<html>', 502)).toEqual(['platform', 'control plane 502', undefined]);
  expect((await failure('<html>', 200))[0]).toBe('platform');
});

test('streams yield one frame per line until an error line', async () => {
  const client = new HttpControlPlaneClient(url);
  // Puts the error's message after the frames, so that one comparison also shows what arrived
  // before the failure.
  const read = async () => {
    const frames: unknown[] = [];
    try {
      for await (const frame of client.subscribeUlvoRun('t', 'a', 's', -1)) frames.push(frame);
    } catch (error) {
      frames.push((error as Error).message);
    }
    return frames;
  };
  // The cut after 7 bytes splits "é": `{"a":"` takes 6 bytes and the letter takes two. Decoding
  // each chunk on its own would garble it.
  const word = Buffer.from('{"a":"é"}');
  // Also covers a CRLF ending, a blank line, a frame spread over two pieces and a last line
  // without a newline.
  answer = { pieces: ['{"n":1}\r\n\n{"n"', ':2}\n', word.subarray(0, 7), word.subarray(7)] };
  expect(await read()).toEqual([{ n: 1 }, { n: 2 }, { a: 'é' }]);
  expect(received.body).toEqual({ tenantId: 't', appId: 'a', sessionId: 's', fromSeq: -1 });
  // The frame after the error line must not be delivered.
  answer = { pieces: ['{"n":1}\n{"__cp_error":"broken"}\n{"n":2}\n'] };
  expect(await read()).toEqual([{ n: 1 }, 'broken']);
  reply({ error: 'no token' }, 401);
  expect(await read()).toEqual(['no token']);
  // Valid JSON, but not an object, so it must fail instead of being yielded as a frame.
  answer = { pieces: ['1\n'] };
  expect(await read()).toEqual([expect.any(String)]);
});

test('a server may be silent for longer than `fetch` waits', async () => {
  const previous = getGlobalDispatcher();
  // Timeouts of 1 ms stand in for a long silence. They apply to the whole process, hence the
  // restoring hook.
  setGlobalDispatcher(new Agent({ headersTimeout: 1, bodyTimeout: 1 }));
  onTestFinished(() => setGlobalDispatcher(previous));
  // Settles once, with the stream's response; the later requests by `outlastFetch` don't change
  // it.
  const requested = Promise.withResolvers<ServerResponse>();
  const upstream = await startUpstream(response => requested.resolve(response));
  const outlastFetch = () => expect(fetch(upstream.url)).rejects.toThrow('fetch failed');

  const frames = new HttpControlPlaneClient(upstream.url).subscribeUlvoRun('t', 'a', 's', -1)[Symbol.asyncIterator]();
  const first = frames.next();
  const response = await requested.promise;
  // No headers have been sent yet, so this covers the wait for headers; the second call covers a
  // pause within the body.
  await outlastFetch();
  response.write('{"n":1}\n');
  expect(await first).toMatchObject({ value: { n: 1 } });
  const second = frames.next();
  await outlastFetch();
  response.end('{"n":2}\n');
  expect(await second).toMatchObject({ value: { n: 2 } });
});

test('the cloud binding is preferred, then the URL from the environment, then the local control plane', async () => {
  const local = new LocalControlPlane();
  installLocalControlPlane(local);
  // An empty URL counts as unset, so the local control plane is chosen.
  vi.stubEnv('KIVO_CONTROL_PLANE_URL', '');
  expect(getControlPlane()).toBe(local);
  vi.stubEnv('KIVO_CONTROL_PLANE_URL', url);
  vi.stubEnv('KIVO_CONTROL_PLANE_TOKEN', 'named');
  // The choice is cached, so the new variables take effect only after the next install resets it.
  expect(getControlPlane()).toBe(local);
  installLocalControlPlane(local);
  await getControlPlane().stopAllAgents();
  expect(received.headers).toMatchObject({ 'x-kivo-control-token': 'named' });
  installLocalControlPlane(null);
  // Echoes the token and the body, to show what reaches the binding.
  const bound = vi.fn(async (sent: Request) =>
    Response.json({ value: [sent.headers.get('x-kivo-control-token'), await sent.json()] }),
  );
  // The URL and token are still in the environment, so this shows that the binding and its own
  // token take precedence.
  installKivoCloudflareEnv({ CONTROL: { fetch: bound }, KIVO_CONTROL_PLANE_TOKEN: 'bound' });
  expect(await getControlPlane().execOp(request)).toEqual(['bound', request]);
  installKivoCloudflareEnv(undefined);
  // Must follow the removal of the binding: it also drops the cached client, which would otherwise
  // outlive this test.
  installLocalControlPlane(null);
  vi.unstubAllEnvs();
});
