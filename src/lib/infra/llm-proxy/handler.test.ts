/*
 * Sends requests straight to the gateway's handler and checks three things: what the client gets,
 * what the fake upstream received, and what was written to the database. Most cases add a
 * provider, mint a token bound to it and send with that token. Charges and hourly usage are
 * written while a reply is being finished, so a test reads the body to its end, or awaits the
 * promises given to `waitUntil`, before it looks at the tables. Each test has its own database,
 * and stubbed variables and mocks are undone after it.
 */
import { once } from 'node:events';
import { gzipSync } from 'node:zlib';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { activeDb, db, installLocalDb } from '#infra/db/db.ts';
import { agentLlmTokens, agentProviders, llmProxyAnomalies, providerUsageHourly } from '#infra/db/schema.ts';
import { runWithRequestContext } from '#infra/request-context.ts';
import { encodeEvents, jsonReply, messageReply, plainReply, type Reply, startUpstream } from '#test/fakes/upstream.ts';
import { addProvider, readCharges, setSetting } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { handleLlmProxyRequest, type LlmProxyOptions } from './handler.ts';
import { proxyDeviceId } from './request-rewrite.ts';
import { type AgentLlmTokenScope, type MeterContext, mintAgentLlmToken } from './tokens/tokens.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => {
  data.close();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const meter: MeterContext = {
  ownerKind: 'user',
  ownerId: 'ada',
  planCode: 'free',
  sponsored: false,
  reason: 'builder',
  model: 'main-model',
  modelTier: 'pro',
};

/**
 * Fields in `scope` replace the defaults. `now` sets the time of minting, so a token can be made
 * that has long expired.
 */
async function mint(scope: Partial<AgentLlmTokenScope> = {}, now?: Date): Promise<string> {
  const turn = { agentKind: 'inner', sessionId: 'session', appId: 'app', agentName: 'agent' } as const;
  const full = { ...turn, providerId: 'main', maxRequests: null, meterContext: meter, ...scope };
  return (await mintAgentLlmToken(full, now)).token;
}

const bodyFor = (model: string, more: object = {}) => JSON.stringify({ model, messages: [], ...more });

/**
 * Only a POST gets a default body, because the Request constructor throws on a GET with one. It
 * also demands `duplex` when the body is a stream.
 */
function send(token: string, init: RequestInit & { path?: string } = {}, options: LlmProxyOptions = {}) {
  const { path = '/v1/messages', method = 'POST', body = method === 'POST' ? bodyFor('main-model') : null } = init;
  const full = { ...init, method, body, duplex: 'half', headers: { 'x-api-key': token, ...init.headers } } as const;
  return handleLlmProxyRequest(new Request(`https://service.test${path}`, full), options);
}

/**
 * Reading the whole reply matters even where the result is ignored: the body ends only after the
 * charge is written, so the tables can be read right after.
 */
const ask = async (token: string, body = bodyFor('main-model')) => (await send(token, { body })).json();

/**
 * `values` is spread last, so a test can replace the base URL too, for example with an empty one.
 */
async function serve(values: Parameters<typeof addProvider>[1] = {}, reply = messageReply(), id = 'main') {
  const upstream = await startUpstream(reply);
  await addProvider(id, { baseUrl: upstream.url, ...values });
  return upstream;
}

const failure = async (reply: Response) => {
  const { error } = await reply.json();
  return `${reply.status} ${error.type}: ${error.message}`;
};

// Covers the checks in front of the upstream call and a connection that fails. A lower-case
// "bearer" counts as no token even with a valid one behind it, and a provider with an empty key is
// treated like a deleted one. On the translated protocols the body must be a valid messages
// payload, so a record in place of the message list is refused.
test('each refusal has its status, type and message', async () => {
  await addProvider('keyless', { apiKey: '' });
  await addProvider('chat', { protocol: 'openai-chat' });
  await addProvider('images', { protocol: 'openai-images' });
  await addProvider('down', { baseUrl: 'http://127.0.0.1:1' });
  const on = (providerId: string | null) => mint({ providerId });
  const invalidBody = '400 invalid_request_error: request body is not a valid messages payload';
  for (const [reply, expected] of [
    [await send(''), '401 authentication_error: missing token'],
    [
      await send('', { headers: { authorization: `bearer ${await mint()}` } }),
      '401 authentication_error: missing token',
    ],
    [await send('f'.repeat(64)), '401 authentication_error: invalid or expired token'],
    [await send(await mint({}, new Date(0))), '401 authentication_error: invalid or expired token'],
    [await send(await mint({ maxRequests: 0 })), '429 rate_limit_error: this invoke has exhausted its request budget'],
    [await send(await on(null)), '502 api_error: token is not bound to a provider (re-run the turn)'],
    [await send(await on('gone')), '502 api_error: provider gone no longer exists'],
    [await send(await on('keyless')), '502 api_error: provider keyless no longer exists'],
    [
      await send(await on('chat'), { method: 'GET' }),
      '404 not_found_error: path not supported by openai-chat provider',
    ],
    [await send(await on('chat'), { body: '{"messages":{}}' }), invalidBody],
    [await send(await on('images')), invalidBody],
    [await send(await on('down')), '502 api_error: upstream fetch failed: fetch failed'],
  ] as const) {
    expect(await failure(reply)).toBe(expected);
  }
});

test('the gateway itself answers the fetch preflight and paths that a translated provider lacks', async () => {
  const upstream = await serve({ protocol: 'openai-chat' });
  const token = await mint();
  expect(await (await send('', { path: '/x/api/web/domain_info', method: 'GET' })).json()).toEqual({ can_fetch: true });
  // The preflight in the line above works without a token. From here on each request uses up one
  // of the token's requests, three in all, although none of them reaches the upstream or counts as
  // provider usage.
  expect(await (await send(token, { path: '/v1/messages/count_tokens' })).json()).toEqual({ input_tokens: 10 });
  await send(token, { path: '/api/claude_code/metrics' });
  await send(token, { path: '/v1/models?all', method: 'GET' });
  expect(upstream.requests).toEqual([]);
  expect(await db.select().from(providerUsageHourly)).toEqual([]);
  expect(await db.select().from(agentLlmTokens)).toMatchObject([{ usedRequests: 3 }]);
  // Of the paths answered here only the list of models is logged as unsupported. Token counting
  // and the metrics call leave no trace.
  expect(await db.select().from(llmProxyAnomalies)).toMatchObject([
    {
      kind: 'unsupported_path',
      detail: 'GET /v1/models?all',
      protocol: 'openai-chat',
      providerId: 'main',
      appId: 'app',
    },
  ]);
});

test('a pass-through swaps the token for the key and drops the headers of either hop', async () => {
  // By the time the gateway sees this body, fetch has already unpacked it. If the encoding header
  // were passed on, the client would try to unzip the plain text {}.
  const zipped = plainReply(gzipSync('{}'), 201, { 'content-encoding': 'gzip', 'request-id': 'r1' });
  const upstream = await serve({}, zipped);
  const token = await mint();
  const headers = {
    authorization: `Bearer ${token}`,
    expect: '100-continue',
    'accept-encoding': 'exotic',
    'anthropic-beta': 'a, context-1m-2025-08-07 ,b',
    'anthropic-version': '2023-06-01',
  };
  const reply = await send('', { headers, path: '/v1/messages?beta=true' });
  expect([reply.status, await reply.text()]).toEqual([201, '{}']);
  expect([...reply.headers.keys()]).toEqual(['date', 'request-id']);
  // When the removed flag is the only one, the whole header has to go instead of being sent empty.
  await send(token, { headers: { 'anthropic-beta': 'context-1m-2025-08-07' } });

  const [first, second] = upstream.requests;
  expect(first).toMatchObject({
    url: '/v1/messages?beta=true',
    headers: { 'x-api-key': 'key-of-main', 'anthropic-beta': 'a,b', 'anthropic-version': '2023-06-01' },
  });
  // Searches the entire recorded request, so the token may not survive in any header, whichever
  // one it came in.
  expect(JSON.stringify(first)).not.toMatch(new RegExp(`${token}|exotic|continue`));
  expect(second?.headers).not.toHaveProperty('anthropic-beta');
});

// The Response constructor throws when one of these statuses is given a body, even an empty
// stream, so the body must be null.
test.each([
  ['anthropic', 204],
  ['anthropic', 304],
  ['openai-chat', 304],
] as const)('a %s reply with status %i has no body', async (protocol, status) => {
  await serve({ protocol }, plainReply('', status));
  expect(await send(await mint())).toMatchObject({ status, body: null });
});

test('a token opens nothing but replies and descriptions of models', async () => {
  const upstream = await serve();
  const token = await mint();
  const statuses: Record<string, number> = {};
  for (const endpoint of [
    'POST /llm/v1/messages?beta=true',
    'POST /llm/v1/messages/count_tokens',
    'GET /llm/v1/models',
    'GET /llm/v1/models/claude-haiku-4.5_x?beta=true',
    'POST /llm/v1/messages/batches',
    'GET /llm/v1/messages/batches/b1/results',
    'POST /llm/v1/messages%2Fbatches',
    'POST /llm/v1/chat/completions',
    'DELETE /llm/v1/models',
    'DELETE /llm/v1/models/m',
    'GET /llm/v1/models/',
    'GET /llm/v1/models/m/files',
    'GET /llm/v1/models/m%2Ffiles',
    'GET /llm/v1/models/%2e%2e%2Ffiles',
    'GET /llm/v1/models/../files',
    'GET /llm@evil.test/v1/models',
  ]) {
    const [method = '', path = ''] = endpoint.split(' ');
    statuses[endpoint] = (await send(token, { method, path }, { prefix: '/llm' })).status;
  }
  expect(Object.values(statuses)).toEqual([200, 200, 200, 200, ...Array(12).fill(404)]);
  // The refused requests must not have been sent on at all, and the prefix is gone from those that
  // were.
  expect(upstream.requests.map(({ url }) => url)).toEqual([
    '/v1/messages?beta=true',
    '/v1/messages/count_tokens',
    '/v1/models',
    '/v1/models/claude-haiku-4.5_x?beta=true',
  ]);
  expect(await db.select().from(llmProxyAnomalies)).toEqual([]);
});

test('the default upstream gets the body untouched, while it is still arriving', async () => {
  const upstream = await startUpstream(messageReply());
  // The trailing slashes must be dropped, or the request would go to ///v1/messages.
  vi.stubEnv('KIVO_LLM_DEFAULT_UPSTREAM', `${upstream.url}//`);
  await addProvider('main', { effortMap: '{"high":"max"}' });
  // The uneven spaces would be lost if the body were parsed and written again. The other model
  // name and the effort "high" also stay, although the provider has a model of its own and maps
  // "high" to "max".
  const text = '{ "model": "other", "output_config": {"effort": "high"} }';
  // The body is only produced once the upstream call has started, so buffering it would deadlock.
  const started = Promise.withResolvers<void>();
  const body = new ReadableStream({
    async start(controller) {
      await started.promise;
      controller.enqueue(Buffer.from(text));
      controller.close();
    },
  });
  // Signals that the upstream call has begun, then makes it. Only then does the body above produce
  // its bytes.
  const observed: typeof fetch = (input, init) => {
    started.resolve();
    return fetch(input, init);
  };
  await send(await mint(), { body }, { fetch: observed });
  expect(upstream.requests).toMatchObject([{ url: '/v1/messages', body: text }]);
});

test('a custom gateway gets a pinned device id and its own effort name; a marker does not change the model', async () => {
  // The marker differs in case from the one the client sends, and the mapped effort has spaces
  // around it. The request is still one for the main model and keeps the client's spelling, while
  // the effort is trimmed to "max".
  const upstream = await serve({ model: 'main-model[1M]', effortMap: '{"xhigh":" max "}' });
  const request = (device: string, effort: string) =>
    bodyFor('main-model[1m]', { metadata: { user_id: `user_${device}_account_7` }, output_config: { effort } });
  await ask(await mint({ meterContext: null }), request('ab12', 'xhigh'));
  // The bodies are compared as text, so nothing but the device part of the user id and the effort
  // may change. The device id depends on the agent kind and session of the token, not on the
  // "ab12" that was sent. Without a meter context the call is not charged.
  expect(upstream.requests[0]?.body).toBe(request(proxyDeviceId('inner', 'session'), 'max'));
  expect(await readCharges()).toEqual([]);
});

test.each([
  { sponsored: false, tiers: ['basic', 'pro'] },
  { sponsored: true, tiers: ['basic', 'basic'] },
])('another model is served by the small provider and charged at $tiers', async ({ sponsored, tiers }) => {
  // Each call uses 120 tokens. A daily basic quota of 120 covers just the first, so the second is
  // charged at "pro". In the sponsored case the quota is 0, yet both calls stay at "basic".
  await setSetting('credits.config', { dailyQuotaOverrides: { free: { basic: sponsored ? 0 : 120 } } });
  const main = await serve({ scope: 'code', tier: 'pro' });
  // At a price of 1 per million tokens, 120 tokens cost 120 millionths of a dollar, the
  // `costMicroUsd` expected below.
  const reply = jsonReply({ choices: [], usage: { prompt_tokens: 120 } });
  const small = await serve({ scope: 'code', tier: 'basic', protocol: 'openai-chat', priceInput: 1 }, reply, 'small');
  const token = await mint({ agentKind: 'code', meterContext: { ...meter, sponsored } });
  await ask(token, bodyFor('tiny'));
  await ask(token, bodyFor('tiny'));
  expect(main.requests).toEqual([]);
  expect(small.requests[0]?.headers.authorization).toBe('Bearer key-of-small');
  expect(small.bodies()[0].model).toBe('small-model');
  expect(await readCharges()).toMatchObject(
    tiers.map(modelTier => ({ modelTier, model: 'small-model', providerId: 'small', costMicroUsd: 120 })),
  );
});

// Without a small provider, a custom gateway serves the main model even when another is asked for,
// so the call is charged as the main one. The default upstream serves what was asked, and the
// charge names the model in its reply: claude-haiku-4-5, not claude-haiku-4.
test.each([
  { upstream: 'a custom gateway without a small provider', asked: 'tiny', served: 'main-model', tier: 'pro' },
  { upstream: 'the default upstream', asked: 'claude-haiku-4', served: 'claude-haiku-4-5', tier: 'basic' },
  { upstream: 'the default upstream', asked: 'main-model', served: 'main-model', tier: 'pro' },
])('$upstream asked for $asked is charged at $tier', async ({ upstream: kind, asked, served, tier }) => {
  const usage = { input_tokens: 100, output_tokens: 20 };
  const upstream = await startUpstream(jsonReply({ type: 'message', model: served, content: [], usage }));
  vi.stubEnv('KIVO_LLM_DEFAULT_UPSTREAM', upstream.url);
  // An empty base URL selects the default upstream.
  await addProvider('main', { scope: 'code', tier: 'pro', baseUrl: kind.startsWith('a custom') ? upstream.url : '' });
  await ask(await mint({ agentKind: 'code' }), bodyFor(asked));
  expect(await readCharges()).toMatchObject([{ model: served, modelTier: tier }]);
});

// A turn minted at "pro" pays the tier of the model that served it, here claude-sonnet-5-1 at
// "advanced". At "basic", or without a tier, naming a better model does not raise the charge.
test.each([
  ['pro', 'advanced'],
  ['basic', 'basic'],
  [undefined, 'basic'],
] as const)('an inner turn of tier %s that names an advanced model is charged at %s', async (modelTier, charged) => {
  const reply = { type: 'message', model: 'claude-sonnet-5-1', usage: { input_tokens: 100 } };
  vi.stubEnv('KIVO_LLM_DEFAULT_UPSTREAM', (await startUpstream(jsonReply(reply))).url);
  await addProvider('main', { model: 'claude-opus-4' });
  // Takes the tier out of the shared meter context, so the case without one lacks the field
  // altogether.
  const { modelTier: _, ...turn } = meter;
  const meterContext = { ...turn, reason: 'inner', ...(modelTier && { modelTier }) } as const;
  await ask(await mint({ meterContext }), bodyFor('claude-sonnet-5'));
  expect(await readCharges()).toMatchObject([{ modelTier: charged }]);
});

test.each([
  ['custom gateway', meter],
  ['custom gateway', null],
  ['default upstream', meter],
])('after a failover to a %s the turn stays a main turn (meter: %j)', async (kind, meterContext) => {
  const upstream = await startUpstream(messageReply());
  // All providers end at the same fake server, so its list of bodies shows the order of the calls
  // and the model each was sent with.
  vi.stubEnv('KIVO_LLM_DEFAULT_UPSTREAM', upstream.url);
  await addProvider('main', { scope: 'code', tier: 'pro', enabled: false });
  await addProvider('spare', { scope: 'code', tier: 'pro', baseUrl: kind === 'custom gateway' ? upstream.url : '' });
  await addProvider('small', { scope: 'code', tier: 'basic', baseUrl: upstream.url });
  const token = await mint({ agentKind: 'code', meterContext });
  await ask(token);
  // The main provider is back before the second call, yet both charges must name the spare: a turn
  // that has moved stays where it is. In the case without a meter the main one remains disabled.
  if (meterContext) await db.update(agentProviders).set({ enabled: true }).where(eq(agentProviders.id, 'main'));
  await ask(token);
  await ask(token, bodyFor('tiny'));
  // The third call names neither the main nor the spare model. Behind a custom gateway it goes to
  // the small provider with that one's model; the default upstream gets the name as it was sent.
  const other = kind === 'custom gateway' ? 'small-model' : 'tiny';
  expect(upstream.bodies().map(body => body.model)).toEqual(['spare-model', 'spare-model', other]);
  const charge = { providerId: 'spare', modelTier: 'pro' };
  // The charge of the third call is left out, because it belongs to another model.
  expect((await readCharges()).slice(0, 2)).toMatchObject(meterContext ? [charge, charge] : []);
});

test('usage is summed by UTC hour, error replies included', async () => {
  const upstream = await startUpstream(messageReply(), jsonReply({ error: 'no' }, 529), messageReply());
  // Prices in yuan are converted: 7.2 and 72 count as 1 and 10 dollars per million tokens. Each of
  // the two successful calls in the first hour costs 100 × 1 + 20 × 10 = 300, together 600.
  const pricing = { maxInputTokens: null, input: 7.2, output: 72, cacheRead: 0, cacheWrite: 0 };
  await addProvider('main', { baseUrl: upstream.url, pricing: JSON.stringify({ currency: 'cny', tiers: [pricing] }) });
  const hour = Date.UTC(2026, 0, 1, 10);
  const token = await mint({}, new Date(hour));
  // Three calls fall in the last milliseconds before 10:00 and belong to the bucket that starts at
  // 9:00; the fourth, at exactly 10:00, opens the next. The second reply is the 529, which adds a
  // request but no tokens. Reading each body to its end completes its write before the next call.
  for (const ms of [-3, -2, -1, 0]) await (await send(token, {}, { clock: () => new Date(hour + ms) })).text();
  expect(await db.select().from(providerUsageHourly)).toMatchObject([
    { bucketStart: new Date(hour - 3_600_000), requests: 3, inputTokens: 200, outputTokens: 40, costMicroUsd: 600 },
    { bucketStart: new Date(hour), requests: 1 },
  ]);
});

test('the reply ends after its writes, which run in the context of its request', async () => {
  await serve();
  // The database handle must be taken before the local one is uninstalled below. After that only
  // the request context can supply it.
  const [token, own] = [await mint(), activeDb()];
  const waitUntil = vi.fn();
  installLocalDb(undefined);
  const reply = await runWithRequestContext({ db: own }, () => send(token, {}, { waitUntil }));
  // The body is read outside `runWithRequestContext`, so the writes at its end have to remember
  // the context they were started in. The ledger is then queried through the raw connection, since
  // `db` has no database here.
  await reply.text();
  expect(data.sqlite.prepare('SELECT quota_tokens FROM credit_ledger').all()).toMatchObject([{ quota_tokens: 120 }]);
  expect(waitUntil).toHaveBeenCalledOnce();
});

test('failing writes are logged and leave the reply intact', async () => {
  await serve();
  // Takes away both tables that a finished call writes to, so the charge and the usage record fail
  // separately.
  data.sqlite.exec('DROP TABLE credit_ledger; DROP TABLE provider_usage_hourly');
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  expect(await ask(await mint())).toMatchObject({ type: 'message' });
  // Sorted because the two writes may fail in either order.
  expect(logged.mock.calls.map(([label]) => label).sort()).toEqual([
    '[credits] debit failed:',
    '[provider-usage] record failed:',
  ]);
});

test.each([
  ['anthropic', 'cancels'],
  ['openai-chat', 'cancels'],
  ['openai-chat', 'aborts'],
] as const)('with %s, a client that %s closes the upstream and pays nothing', async (protocol, how) => {
  const closed = Promise.withResolvers<unknown>();
  // Sends one event and never ends the response, so the close it waits for can only come from the
  // gateway's side. The event holds the fields of both protocols and already reports 100 input
  // tokens, which must not be charged.
  const endless: Reply = response => {
    closed.resolve(once(response, 'close'));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.write(encodeEvents([{ choices: [{ delta: { content: 'a' } }], usage: { input_tokens: 100 } }]));
  };
  await serve({ protocol }, endless);
  const abort = new AbortController();
  const reader = (await send(await mint(), { signal: abort.signal })).body?.getReader();
  // The first read makes sure that the reply is under way. The second is left waiting when the
  // client goes; an abort may reject it, so its outcome is settled and not awaited directly.
  await reader?.read();
  const pending = Promise.allSettled([reader?.read()]);
  if (how === 'cancels') await reader?.cancel();
  else abort.abort();
  await Promise.all([closed.promise, pending]);
  expect(await readCharges()).toEqual([]);
  expect(await db.select().from(providerUsageHourly)).toEqual([]);
});

test.each(['anthropic', 'openai-chat'] as const)(
  'with %s, a client that leaves at the end of the message pays',
  async protocol => {
    // The last event of each protocol marks the message as complete. The server leaves the
    // connection open after it, so completeness has to be recognised from the events and not from
    // the end of the stream.
    const frames = {
      anthropic: [{ type: 'message_delta', usage: { input_tokens: 100 } }, { type: 'message_stop' }],
      'openai-chat': [{ choices: [{ finish_reason: 'stop' }], usage: { prompt_tokens: 100 } }, '[DONE]'],
    };
    await serve({ protocol }, response => {
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(encodeEvents(frames[protocol]));
    });
    const writes: Promise<unknown>[] = [];
    const reader = (await send(await mint(), {}, { waitUntil: write => writes.push(write) })).body?.getReader();
    await reader?.read();
    await reader?.cancel();
    // The client has stopped reading, so the end of the body can no longer show that the charge is
    // written. The promises given to `waitUntil` can.
    await Promise.all(writes);
    expect(await readCharges()).toMatchObject([{ inputTokens: 100 }]);
  },
);

test('the key reaches neither an error nor the anomaly log, which keeps 14 days', async () => {
  // A line break is not allowed in a header value, so the call fails before it connects, with an
  // error that can quote the key.
  await addProvider('malformed', { baseUrl: 'http://127.0.0.1:1', apiKey: 'top\nsecret ' });
  const refused = await failure(await send(await mint({ providerId: 'malformed' })));
  expect(refused).toMatch(/^502 .*\[redacted\]/);
  expect(refused).not.toContain('secret');

  // A row from 1970 is far older than 14 days. It has to be gone once the next anomaly is logged,
  // which is why the last check finds a single row.
  await db.insert(llmProxyAnomalies).values({ id: 'old', kind: 'bad_frame', protocol: '', createdAt: new Date(0) });
  await serve({ protocol: 'openai-chat' }, jsonReply({ error: { message: 'Bad key key-of-main' } }, 401));
  const writes: Promise<unknown>[] = [];
  const reply = await send(await mint(), {}, { waitUntil: write => writes.push(write) });
  expect(await failure(reply)).toBe('401 authentication_error: Bad key [redacted]');
  await Promise.all(writes);
  expect(await db.select().from(llmProxyAnomalies)).toMatchObject([{ detail: 'HTTP 401: Bad key [redacted]' }]);
});

// Fetch drops an authorization header when a redirect leads to another origin, but not a custom
// one such as x-api-key. So the chat provider's redirect is followed without its key, and the
// Anthropic one ends in a 502.
test.each([
  ['anthropic', 502],
  ['openai-chat', 200],
] as const)('a redirect of a %s provider takes no key to another origin', async (protocol, status) => {
  const other = await startUpstream(jsonReply({ choices: [] }));
  await serve({ protocol }, plainReply('', 307, { location: other.url }));
  expect((await send(await mint())).status).toBe(status);
  expect(JSON.stringify(other.requests)).not.toContain('key-of-main');
});

/**
 * The slash, plus and equals signs are characters that a JSON writer may escape.
 */
const KEY = 'sk/0123456789+ab=';
/**
 * The key as it is, as escaped in a JSON string, and as escaped twice, in JSON text that is itself
 * inside a string. The hex digits come in both cases.
 */
const SPELLINGS = [KEY, String.raw`sk\/0123456789\u002Bab\u003d`, String.raw`sk\\\/0123456789\\u002bab=`];
/**
 * Ends with the key minus its last character, which must stay. A filter that holds back a possible
 * start of the key has to release it unchanged.
 */
const echo = (keys: string[]) => `{ "text": "密钥 ${keys.join(' or ')}, not sk/0123456789+ab" }`;

/**
 * Replaces fetch instead of starting a server, so the chunks reach the gateway exactly as the test
 * cut them. The reply also repeats the key in a header.
 */
async function relay(body: ReadableStream<Uint8Array>, { status = 200, apiKey = KEY } = {}): Promise<Response> {
  await addProvider('main', { apiKey });
  const reply = async () => new Response(body, { status, headers: { 'x-rejected-key': apiKey } });
  return send(await mint(), {}, { fetch: reply });
}

// Three kinds of reply in three sizes. One byte at a time cuts through the key, its escapes and
// the Chinese characters; 7 bytes spread a key over several chunks; 1000 hold the whole body.
test.for(
  [
    { kind: 'an error reply', status: 401, wrap: (text: string) => `<p>${text}` },
    { kind: 'a message', status: 200, wrap: (text: string) => text },
    { kind: 'an event', status: 200, wrap: (text: string) => `event: ping\r\ndata: [${text}]\n\n` },
  ].flatMap(reply => [1, 7, 1000].map(size => ({ ...reply, size }))),
)('$kind in chunks of $size bytes loses the key and nothing else', async ({ status, wrap, size }) => {
  let rest = Buffer.from(wrap(echo(SPELLINGS)));
  const body = new ReadableStream({
    // Hands out one chunk per request and closes together with the last one.
    pull(controller) {
      controller.enqueue(rest.subarray(0, size));
      rest = rest.subarray(size);
      if (rest.length === 0) controller.close();
    },
  });
  const reply = await relay(body, { status });
  expect([reply.status, reply.headers.get('x-rejected-key')]).toEqual([status, '[redacted]']);
  expect(await reply.text()).toBe(wrap(echo(SPELLINGS.map(() => '[redacted]'))));
});

// The text ends in sk/012, which is how the first key begins, but the event is finished and the
// key cannot continue past it. In the other case the key is the ordinary word "none", which also
// occurs in the text and must not be replaced there.
test.each([KEY, 'none'])('with the key %s a finished event is neither held back nor changed', async apiKey => {
  const event = Buffer.from(encodeEvents([{ type: 'content_block_delta', delta: { text: 'none of sk/012' } }]));
  const reply = await relay(new ReadableStream({ start: controller => controller.enqueue(event) }), { apiKey });
  // The stream is never closed, so if any bytes were held back for later, this read would return
  // less than the event or wait forever.
  expect((await reply.body?.getReader().read())?.value).toEqual(event);
});
