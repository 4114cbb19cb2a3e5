// The gateway as the official client sees it, in front of a provider of each protocol.
import Anthropic from '@anthropic-ai/sdk';
import { betaTool } from '@anthropic-ai/sdk/helpers/beta/json-schema';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { eventReply, jsonReply, type Reply, startUpstream } from '#test/fakes/upstream.ts';
import { addProvider, readCharges } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { seededRandom } from '#test/support/seeded-random.ts';
import { handleLlmProxyRequest } from './handler.ts';
import type { ProviderProtocol } from './providers/providers.ts';
import { mintAgentLlmToken } from './tokens/tokens.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => data.close());

/**
 * Sets up one conversation: a fake upstream with scripted replies, a provider row that points to
 * it, a token bound to that provider, and a client that holds the token. It writes to the database
 * opened in beforeEach, and the model in the token matches the one in `params`, so the calls count
 * as the main model's.
 */
async function connect(protocol: ProviderProtocol, ...replies: Reply[]) {
  const upstream = await startUpstream(...replies);
  await addProvider('main', { protocol, baseUrl: upstream.url, priceInput: 2, priceOutput: 10 });
  const payer = { ownerKind: 'user', ownerId: 'ada', planCode: null, sponsored: false } as const;
  const { token } = await mintAgentLlmToken({
    agentKind: 'inner',
    sessionId: 'session',
    appId: 'app',
    agentName: 'agent',
    providerId: 'main',
    maxRequests: null,
    meterContext: { ...payer, reason: 'inner', model: 'main-model' },
  });
  // Without retries a 429 reaches the test at once, and the number of upstream requests equals the
  // number of calls.
  const client = new Anthropic({
    apiKey: token,
    baseURL: 'https://service.test/llm',
    maxRetries: 0,
    // The handler is called in process, so the host in the base URL is never looked up. The prefix
    // has to equal the path of that URL.
    fetch: (input, init) => handleLlmProxyRequest(new Request(input, init), { prefix: '/llm' }),
  });
  return { messages: client.messages, beta: client.beta.messages, upstream };
}

const question: Anthropic.MessageParam = { role: 'user', content: 'Weather in Kyoto and Oslo?' };
const params = { model: 'main-model', max_tokens: 100, messages: [question] };

/**
 * Characters of two to four bytes make small chunks end in the middle of a character, which a
 * decoder that treats each chunk alone would garble.
 */
const thinking = '两个城市 🤔';
const text = 'Grüße aus 京都 🌸';
const inputs = ['{"city":"京都"}', '{"city":"Oslo"}'] as const;
const toolUses = inputs.map((json, i) => ({
  type: 'tool_use',
  id: `call${i}`,
  name: 'weather',
  input: JSON.parse(json),
}));
/**
 * The usage expected from every protocol, in Anthropic's terms, where cached tokens are counted
 * apart from the other input tokens.
 */
const usage = { input_tokens: 70, output_tokens: 20, cache_read_input_tokens: 30, cache_creation_input_tokens: 0 };
const head = { id: 'reply', model: 'served-model' };

/** The argument deltas of the two calls, interleaved. */
const argumentPieces = [0, 1, 0, 1].map((call, step) => {
  const json = inputs[call] ?? '';
  // The first nine characters are {"city":" and the rest is 京都"} or Oslo"}. Steps 0 and 1 send the
  // openings of both calls, steps 2 and 3 the endings, so no piece is valid JSON alone and the
  // pieces must be collected per call.
  return { call, piece: step < 2 ? json.slice(0, 9) : json.slice(9) };
});

const anthropicBlocks = [{ type: 'thinking', thinking, signature: 'sig' }, { type: 'text', text }, ...toolUses];
const anthropicHead = { ...head, type: 'message', role: 'assistant' };
const anthropicBlock = (index: number, content_block: object, ...deltas: object[]) => [
  { type: 'content_block_start', index, content_block },
  ...deltas.map(delta => ({ type: 'content_block_delta', index, delta })),
  { type: 'content_block_stop', index },
];
/**
 * The same reply twice, whole and as stream frames, so both must give the same message and charge.
 * The stream first reports 1 output token and later 20; the expected total is 20, so the later
 * count replaces the earlier one and is not added to it.
 */
const anthropic = {
  protocol: 'anthropic',
  path: '/v1/messages',
  signature: 'sig',
  whole: { ...anthropicHead, content: anthropicBlocks, stop_reason: 'tool_use', usage },
  frames: [
    { type: 'message_start', message: { ...anthropicHead, content: [], usage: { ...usage, output_tokens: 1 } } },
    ...anthropicBlock(
      0,
      { type: 'thinking', thinking: '' },
      { type: 'thinking_delta', thinking },
      { type: 'signature_delta', signature: 'sig' },
    ),
    ...anthropicBlock(1, { type: 'text', text: '' }, { type: 'text_delta', text }),
    ...toolUses.flatMap((block, i) =>
      anthropicBlock(2 + i, { ...block, input: {} }, { type: 'input_json_delta', partial_json: inputs[i] }),
    ),
    { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { output_tokens: 20 } },
    { type: 'message_stop' },
  ],
  failureFrame: { type: 'error', error: { type: 'api_error', message: 'model crashed' } },
} as const;

/**
 * Here the prompt count includes the cached tokens: 100 with 30 cached must become 70 input tokens
 * and 30 cache reads.
 */
const chatUsage = { prompt_tokens: 100, completion_tokens: 20, prompt_tokens_details: { cached_tokens: 30 } };
const chatChunk = (delta: object, finish_reason?: string) => ({ ...head, choices: [{ delta, finish_reason }] });
/**
 * Without `json` this only announces a call with its id and name. The argument pieces that follow
 * in the stream carry nothing but the index, so that is what ties them to their call.
 */
const chatCall = (index: number, json?: string) => ({
  index,
  id: `call${index}`,
  function: { name: 'weather', arguments: json },
});
const chatMessage = {
  reasoning_content: thinking,
  content: text,
  tool_calls: inputs.map((json, i) => chatCall(i, json)),
};
/**
 * Spreading a string splits it by code point, so each character, emoji included, travels in a
 * chunk of its own. The stream finishes with "stop" although it contains tool calls, while the
 * whole reply says "tool_calls"; both must come out as "tool_use". The token usage arrives after
 * the finish reason, in a chunk without choices.
 */
const chat = {
  protocol: 'openai-chat',
  path: '/chat/completions',
  signature: '',
  whole: { ...head, choices: [{ message: chatMessage, finish_reason: 'tool_calls' }], usage: chatUsage },
  frames: [
    ...[...thinking].map(piece => chatChunk({ reasoning_content: piece })),
    ...[...text].map(content => chatChunk({ content })),
    chatChunk({ tool_calls: [chatCall(0), chatCall(1)] }),
    ...argumentPieces.map(({ call, piece }) =>
      chatChunk({ tool_calls: [{ index: call, function: { arguments: piece } }] }),
    ),
    chatChunk({}, 'stop'),
    { choices: [], usage: chatUsage },
    '[DONE]',
  ],
  failureFrame: { error: { message: 'model crashed' } },
} as const;

const output = [
  { type: 'reasoning', id: 'rs', encrypted_content: 'sealed', summary: [{ text: thinking }] },
  { type: 'message', content: [{ type: 'output_text', text }] },
  ...inputs.map((json, i) => ({ type: 'function_call', call_id: `call${i}`, name: 'weather', arguments: json })),
];
const responsesUsage = { input_tokens: 100, output_tokens: 20, input_tokens_details: { cached_tokens: 30 } };
const completed = { ...head, status: 'completed', output, usage: responsesUsage };
/**
 * Both steps carry the complete item, so the text and arguments are already there in "added",
 * before any delta. They must still appear only once in the message.
 */
const itemEvents = (step: string) =>
  output.map((item, output_index) => ({ type: `response.output_item.${step}`, output_index, item }));
/**
 * This protocol has no signature for its reasoning. The expected one packs the id and encrypted
 * content of the reasoning item, so that a client which sends the thinking block back returns
 * both.
 */
const responses = {
  protocol: 'openai-responses',
  path: '/responses',
  signature: 'oair1:{"id":"rs","ec":"sealed"}',
  whole: completed,
  frames: [
    { type: 'response.created', response: head },
    ...itemEvents('added'),
    { type: 'response.reasoning_summary_text.delta', output_index: 0, delta: thinking },
    { type: 'response.output_text.delta', output_index: 1, delta: text },
    // The second call's last piece arrives only with the finished item.
    ...argumentPieces.slice(0, 3).map(({ call, piece }) => ({
      type: 'response.function_call_arguments.delta',
      output_index: 2 + call,
      delta: piece,
    })),
    ...itemEvents('done'),
    { type: 'response.completed', response: completed },
  ],
  failureFrame: { type: 'response.failed', response: { status: 'failed', error: { message: 'model crashed' } } },
} as const;

describe.each([anthropic, chat, responses])(
  '$protocol',
  ({ protocol, path, signature, whole, frames, failureFrame }) => {
    // The thinking block is expected even with an empty signature, as with the chat protocol.
    const content = [{ type: 'thinking', thinking, signature }, { type: 'text', text }, ...toolUses];
    const message = { ...head, role: 'assistant', content, stop_reason: 'tool_use', usage };
    // 70 × 100 + 20 × 500 + 30 × 10 at the basic rate; 70 × 2 + 20 × 10 at the provider's prices.
    const charge = { ownerId: 'ada', providerId: 'main', creditsMicro: -17_300, costMicroUsd: 340 };

    test('a whole reply arrives as one message and is charged once', async () => {
      const { messages, upstream } = await connect(protocol, jsonReply(whole));
      expect(await messages.create(params)).toMatchObject(message);
      expect(upstream.requests).toMatchObject([{ method: 'POST', url: path }]);
      expect(await readCharges()).toMatchObject([charge]);
    });

    // The first size exceeds the whole stream. With random sizes, the added 1 keeps a piece from
    // being empty when `random` gives 0.
    test.each([
      ['in one piece', () => 1e6],
      ['byte by byte', () => 1],
      ['at random places', (random: (below: number) => number) => 1 + random(40)],
    ])('a stream sent %s gives the same message and is charged once', async (_, pieceBytes) => {
      // The fixed seed makes a failing split repeatable.
      const random = seededRandom(1);
      const { messages } = await connect(
        protocol,
        eventReply(frames, () => pieceBytes(random)),
      );
      expect(await messages.stream(params).finalMessage()).toMatchObject(message);
      expect(await readCharges()).toMatchObject([charge]);
    });

    // The error body has Anthropic's shape for all three protocols, and the one scripted reply
    // answers both calls. Neither call may leave a charge.
    test('an error status rejects with the matching error, streamed or not', async () => {
      const error = { type: 'rate_limit_error', message: 'slow down' };
      const { messages } = await connect(protocol, jsonReply({ type: 'error', error }, 429));
      await expect(messages.create(params)).rejects.toMatchObject({ status: 429, error: { error } });
      await expect(messages.stream(params).finalMessage()).rejects.toBeInstanceOf(Anthropic.RateLimitError);
      expect(await readCharges()).toEqual([]);
    });

    test('a failure in mid-stream rejects instead of passing for a finished answer', async () => {
      const random = seededRandom(2);
      // Seven frames end inside the text in each protocol. For Anthropic the seventh is the text
      // delta; for chat it is the "G" after six characters of thinking; for responses it is the
      // text delta after one created event, four added items and the reasoning delta. By then the
      // status 200 has gone out, so only an event in the stream can report the failure.
      const { messages } = await connect(
        protocol,
        eventReply([...frames.slice(0, 7), failureFrame], () => 1 + random(40)),
      );
      await expect(messages.stream(params).finalMessage()).rejects.toThrow('model crashed');
    });
  },
);

test.each([chat, responses])('with $protocol, a tool runner sends its whole conversation', async reply => {
  const { beta, upstream } = await connect(reply.protocol, jsonReply(reply.whole));
  const weather = { name: 'weather', description: '', inputSchema: { type: 'object' }, run: () => 'Sunny.' } as const;
  // The upstream asks for the tools again in its second reply, so without the limit of two
  // iterations the runner would go on.
  await beta.toolRunner({ ...params, tools: [betaTool(weather)], max_iterations: 2 });
  const said = [question.content, text, 'Sunny.'] as string[];
  // For each request, lists which of the three texts its body contains. The first has only the
  // question; the second must also have the assistant's text and the tool's result.
  expect(upstream.requests.map(({ body }) => said.filter(words => body.includes(words)))).toEqual([[said[0]], said]);
});

test('encrypted reasoning survives the round trip through the client', async () => {
  // The first reply is streamed and the second whole, so the signature that is sent back was
  // assembled from stream events.
  const { messages, upstream } = await connect('openai-responses', eventReply(responses.frames), jsonReply(completed));
  const { content } = await messages.stream(params).finalMessage();
  await messages.create({ ...params, messages: [question, { role: 'assistant', content }] });
  // Item 0 is the question, and the slice leaves out the second call. The summary comes back
  // empty: the id and the encrypted content identify the reasoning, and the thinking text is not
  // repeated.
  expect(upstream.bodies()[1].input.slice(1, 4)).toEqual([
    { type: 'reasoning', id: 'rs', encrypted_content: 'sealed', summary: [] },
    { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] },
    { type: 'function_call', call_id: 'call0', name: 'weather', arguments: inputs[0] },
  ]);
});
