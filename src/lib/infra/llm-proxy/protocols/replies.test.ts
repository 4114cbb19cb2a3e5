import { expect, test, vi } from 'vitest';
import { encodeEvents } from '#test/fakes/upstream.ts';
import { normalizeOpenAiUsage } from './anthropic.ts';
import { normalizeOpenAiBaseUrl, wrapProtocolResponse } from './dispatch.ts';
import { createSseTranslator } from './sse-translator.ts';

type Protocol = 'openai-chat' | 'openai-responses';

async function translate(protocol: Protocol, reply: Response) {
  const anomalies: string[] = [];
  const onAnomaly = (kind: string, detail: string) => {
    anomalies.push(`${kind}: ${detail}`);
    throw new Error('must not fail the reply');
  };
  const translated = await wrapProtocolResponse(protocol, reply, { inputEstimate: 7, onAnomaly, secret: 'sk-1' });
  return { status: translated.status, text: await translated.text(), anomalies };
}

async function translateJson(protocol: Protocol, body: unknown, status = 200) {
  const reply = new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  const result = await translate(protocol, reply);
  return { ...result, body: JSON.parse(result.text) };
}

async function translateStream(protocol: Protocol, stream: string) {
  const result = await translate(protocol, new Response(stream, { headers: { 'content-type': 'text/event-stream' } }));
  const events = [...result.text.matchAll(/^data: (.*)$/gm)].map(([, json = '']) => JSON.parse(json));
  const outline = events.map(({ type, index, content_block, delta }) =>
    [type.replace('content_block_', ''), index, content_block?.type ?? delta?.type ?? delta?.stop_reason]
      .join(' ')
      .replace(/ +/g, ' ')
      .trim(),
  );
  return { ...result, events, outline };
}

const chunk = (delta: object, finish_reason?: string) => ({ choices: [{ delta, finish_reason }] });

test.each([
  [403, { error: { message: 'no' }, message: 'outer' }, 'permission_error', 'no'],
  [413, { error: 'too big' }, 'request_too_large', 'too big'],
  [529, { error: { message: 5 }, message: 'busy' }, 'overloaded_error', 'busy'],
  [422, ` ${'x'.repeat(497)}sk-1`, 'invalid_request_error', `${'x'.repeat(497)}[r`],
  [503, '', 'api_error', 'upstream HTTP 503'],
])('the status %i becomes an Anthropic error', async (status, body, type, message) => {
  expect(await translateJson('openai-chat', body, status)).toMatchObject({
    status,
    body: { type: 'error', error: { type, message } },
    anomalies: [`upstream_error: HTTP ${status}: ${message}`],
  });
});

test.each([
  ['openai-chat', '<html>', 'upstream returned non-JSON body: <html>'],
  ['openai-chat', { error: { message: 'no credit' }, choices: [] }, 'no credit'],
  ['openai-responses', { status: 'failed', error: { message: 'no credit' } }, 'no credit'],
  ['openai-responses', { status: 'failed', error: null }, 'upstream error'],
] as const)('%s: the 2xx reply %j is a 502', async (protocol, body, message) => {
  const error = { type: 'api_error', message };
  expect(await translateJson(protocol, body)).toMatchObject({ status: 502, body: { error }, anomalies: { length: 1 } });
});

test('an endless body is cancelled at the limit', async () => {
  const cancel = vi.fn();
  const endless = new ReadableStream({ pull: controller => controller.enqueue(Buffer.alloc(65_536, 'x')), cancel });
  expect((await translate('openai-chat', new Response(endless))).status).toBe(502);
  expect(cancel).toHaveBeenCalled();
});

test('tool arguments that are no JSON object are wrapped and reported', async () => {
  const tool_calls = ['{"a":', '[1]', ' '].map(json => ({ function: { name: 'f', arguments: json } }));
  const reply = { error: 'ignored beside a choice', choices: [{ message: { tool_calls }, finish_reason: 'length' }] };
  const { body, anomalies } = await translateJson('openai-chat', reply);
  expect(body).toMatchObject({ id: 'msg_translated', stop_reason: 'max_tokens' });
  expect(body.content).toEqual(
    [{ __raw_arguments: '{"a":' }, { __raw_arguments: '[1]' }, {}].map((input, i) => ({
      type: 'tool_use',
      id: `call_t${i}`,
      name: 'f',
      input,
    })),
  );
  expect(anomalies).toEqual([expect.stringMatching(/^bad_tool_args/)]);
});

test('chat blocks: prose closes on a switch, tool calls stay open to the end', async () => {
  const frames = [
    chunk({ reasoning_content: 'a' }),
    chunk({ content: 'b' }),
    chunk({ tool_calls: [{ function: { arguments: '{' } }] }),
    chunk({ content: 'c', tool_calls: [{ index: 0, function: { arguments: '}' } }] }, 'stop'),
  ];
  const { outline, events } = await translateStream('openai-chat', encodeEvents(frames));
  expect(outline).toEqual([
    'message_start',
    ...['start 0 thinking', 'delta 0 thinking_delta', 'delta 0 signature_delta', 'stop 0'],
    ...['start 1 text', 'delta 1 text_delta', 'stop 1'],
    ...['start 2 tool_use', 'delta 2 input_json_delta', 'start 3 text', 'delta 3 text_delta'],
    ...['delta 2 input_json_delta', 'stop 2', 'stop 3', 'message_delta tool_use', 'message_stop'],
  ]);
  expect(events[0].message).toMatchObject({ id: 'msg_stream', usage: { input_tokens: 7 } });
  expect(events[8].content_block).toMatchObject({ id: 'msg_stream_t0', name: 'unknown_tool' });
});

test.each([
  ['an index of their own', [0, 1]],
  ['the same index', [0, 0]],
  ['no index', []],
])('parallel tool calls with %s stay apart', async (_, [first, second]) => {
  const piece = (index: number | undefined, id: string | undefined, json: string) =>
    chunk({ tool_calls: [{ index, id, function: { name: id && 'f', arguments: json } }] });
  const frames = [piece(first, 'a', '{"x"'), piece(first, undefined, ':1}'), piece(second, 'b', '{}'), '[DONE]'];
  const { events } = await translateStream('openai-chat', encodeEvents(frames));
  const input = ['', ''];
  for (const { index, delta } of events) if (delta?.partial_json) input[index] += delta.partial_json;
  expect(input).toEqual(['{"x":1}', '{}']);
});

const filtered = JSON.stringify({ ...chunk({}, 'content_filter'), usage: {} });

test.each([
  ['a last line without a line feed', `data:${filtered}`, 'refusal', []],
  [
    'CRLF, and frames after the marker',
    `data:[DONE]\r\ndata: ${filtered}\r\ndata: bad\n`,
    'end_turn',
    ['missing_usage'],
  ],
  ['bad frames, which are never joined', `data: {\ndata: }\ndata: null\ndata: ${filtered}\n`, 'refusal', ['bad_frame']],
])('a stream with %s', async (_, stream, stopReason, kinds) => {
  const { outline, anomalies } = await translateStream('openai-chat', stream);
  expect(outline).toEqual(['message_start', `message_delta ${stopReason}`, 'message_stop']);
  expect(anomalies.map(anomaly => anomaly.split(':')[0])).toEqual(kinds);
});

const chatCall = chunk({ tool_calls: [{ function: { name: 'write', arguments: '{"path":"a' } }] });
const responsesCall = { type: 'response.output_item.added', item: { type: 'function_call', name: 'write' } };
const incomplete = (reason: string) => ({
  type: 'response.incomplete',
  response: { status: 'incomplete', incomplete_details: { reason } },
});

test.each([
  ['openai-chat', 'at the output limit', [chatCall, chunk({}, 'length')], 'max_tokens'],
  ['openai-chat', 'by a filter', [chatCall, chunk({}, 'content_filter')], 'refusal'],
  ['openai-chat', 'with the stream', [chatCall], 'error'],
  ['openai-chat', 'with an error', [chatCall, { ...chunk({}, 'error'), error: { message: 'Gone' } }], 'error'],
  ['openai-chat', 'but for its finish reason', [chatCall, '[DONE]'], 'tool_use'],
  ['openai-responses', 'at the output limit', [responsesCall, incomplete('max_output_tokens')], 'max_tokens'],
  ['openai-responses', 'by a filter', [responsesCall, incomplete('content_filter')], 'end_turn'],
  ['openai-responses', 'with the stream', [responsesCall], 'error'],
] as const)('%s: a message that ends %s within a tool call says so', async (protocol, _, frames, end) => {
  const { events } = await translateStream(protocol, encodeEvents(frames));
  const error = events.find(({ type }) => type === 'error');
  expect(error ? 'error' : events.at(-2).delta.stop_reason).toBe(end);
});

test('a throwing translator is reported once and the stream goes on', async () => {
  const onAnomaly = vi.fn();
  const translator = createSseTranslator(
    writer => ({
      isFinished: true,
      onData: () => expect.unreachable('bug'),
      finalize: () => writer.end('end_turn', {}),
    }),
    { onAnomaly },
  );
  const text = await new Response(new Blob([encodeEvents(['1', '2'])]).stream().pipeThrough(translator)).text();
  expect(text).toMatch(/event: message_stop\ndata: {"type":"message_stop"}\n\n$/);
  expect(onAnomaly.mock.calls).toEqual([['translator_crash', expect.stringMatching(/bug.* \| payload: 1$/)]]);
});

test.each([
  [{ type: 'error', message: 'bad' }, 'bad'],
  [{ type: 'error', error: { message: 'nested' } }, 'nested'],
  [{ type: 'response.failed' }, 'upstream error'],
])('the Responses event %j ends the message with an error', async (event, message) => {
  const late = { type: 'response.output_item.added', item: { type: 'message' } };
  const { outline, events } = await translateStream('openai-responses', encodeEvents([event, late]));
  expect(outline).toEqual(['message_start', 'error', 'message_delta end_turn', 'message_stop']);
  expect(events[1].error).toEqual({ type: 'api_error', message });
});

test('every search gets all distinct citations: right after it in a reply, last in a stream', async () => {
  const cite = (url: string, title?: string) => ({ type: 'url_citation', url, title });
  const annotations = [cite('a', 'A'), cite('b'), cite('a', 'again'), { type: 'file_citation', url: 'c' }];
  const output = [
    { type: 'web_search_call', id: 'ws', action: { query: 'tides' } },
    { type: 'web_search_call' },
    { type: 'message', content: [{ type: 'output_text', text: 'High', annotations }] },
  ];
  const response = { status: 'incomplete', incomplete_details: { reason: 'max_output_tokens' }, output, usage: {} };
  const content = [
    { type: 'web_search_result', url: 'a', title: 'A' },
    { type: 'web_search_result', url: 'b', title: 'b' },
  ];
  const result = (tool_use_id: string) => ({ type: 'web_search_tool_result', tool_use_id, content });
  const search = (id: string, query: string) => ({ type: 'server_tool_use', id, name: 'web_search', input: { query } });

  expect((await translateJson('openai-responses', response)).body).toMatchObject({
    content: [search('ws', 'tides'), result('ws'), search('srvtoolu_2', ''), result('srvtoolu_2'), { text: 'High' }],
    stop_reason: 'max_tokens',
  });

  const frames = [
    ...output.map((item, output_index) => ({ type: 'response.output_item.added', output_index, item })),
    { type: 'response.output_item.done', item: output[0] },
    { type: 'response.output_text.delta', delta: 'reaches no block' },
    { type: 'response.output_text.annotation.added', annotation: annotations[0] },
    { type: 'response.incomplete', response },
  ];
  const { events, outline } = await translateStream('openai-responses', encodeEvents(frames));
  const deltas = events.filter(({ type }) => type === 'content_block_delta').map(({ delta }) => delta.partial_json);
  expect(deltas).toEqual(['{"query":"tides"}', '{"query":""}']);
  expect(events.flatMap(event => event.content_block ?? []).slice(3)).toEqual([result('ws'), result('msg_stream_ws1')]);
  expect(outline.at(-2)).toBe('message_delta max_tokens');
});

test.each([
  [{ prompt_tokens: 10, prompt_cache_hit_tokens: 50, completion_tokens: -1 }, [0, 0, 10, 0]],
  [{ prompt_tokens: '9', input_tokens: 5, output_tokens: 2 }, [5, 2, 0, 0]],
  [null, [0, 0, 0, 0]],
])('the usage %j is normalised', (usage, counts) => {
  expect(Object.values(normalizeOpenAiUsage(usage))).toEqual(counts);
});

test.each([' https://a.test/v1// ', 'https://a.test/v1/chat/completions/', 'https://a.test/v1//responses'])(
  'the base URL %j loses its endpoint path',
  baseUrl => expect(normalizeOpenAiBaseUrl(baseUrl)).toBe('https://a.test/v1'),
);
