/*
 * These tests pin how one Anthropic request turns into a Chat Completions request and a Responses
 * request. A single large fixture runs through both translators, and its expected results are
 * compared as JSON text, so the order of keys counts as well as their values. Smaller tables then
 * cover options, failed tool results and replayed searches, each with a minimal request. The
 * fixture mixes valid entries with ones that have to disappear, so an entry missing from an
 * expected result is a checked outcome too.
 */
import { expect, test } from 'vitest';
import { anthropicToChatRequest } from './chat-request.ts';
import { anthropicToResponsesRequest } from './responses-request.ts';

const text = (text: string) => ({ type: 'text', text });
const image = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AA==' } };
const imageUrl = 'data:image/png;base64,AA==';
const parameters = { type: 'object' };
/**
 * Has neither a type nor a description, so the fixtures can spread it and add just the field under
 * test.
 */
const tool = { name: 'find', input_schema: parameters };

/**
 * Malformed or unsupported entries sit beside valid ones: the system message, the numeric content,
 * the string `top_p`, the tool without a schema and `bash_1` must all vanish. The temperature of 0
 * must survive, which a plain truthiness check would break.
 */
const request = {
  stream: true,
  model: 'm',
  system: [text('One'), text('  x-anthropic-billing-header: v=1'), text(''), text('Two')],
  messages: [
    { role: 'system', content: 'dropped' },
    { role: 'user', content: 7 },
    { role: 'user', content: 'Hi' },
    {
      role: 'assistant',
      content: [
        text('A'),
        { type: 'thinking', thinking: 'foreign', signature: 'other' },
        { type: 'thinking', signature: 'oair1:{"ec":"sealed"}' },
        { type: 'tool_use', name: 'find' },
        text('B'),
      ],
    },
    {
      role: 'user',
      content: [
        text('C'),
        { type: 'tool_result', tool_use_id: 't', content: [text('1'), image, text('2')] },
        text('D'),
      ],
    },
  ],
  max_tokens: 9,
  temperature: 0,
  top_p: '1',
  stop_sequences: ['END'],
  tools: [
    { ...tool, description: 'Finds' },
    { name: 'no_schema' },
    { type: 'bash_1', ...tool },
    { type: 'web_search_20250305', allowed_domains: ['a.test'], user_location: { city: 'Oslo' } },
  ],
  tool_choice: { type: 'tool', name: 'find', disable_parallel_tool_use: true },
  output_config: { effort: 'xhigh' },
  thinking: { type: 'enabled' },
  metadata: { user_id: 'private' },
};

/** Compares key order too. */
const expectJson = (actual: unknown, expected: unknown) =>
  expect(JSON.stringify(actual, null, 1)).toBe(JSON.stringify(expected, null, 1));

// Chat messages hold text and calls in separate fields, so "A" and "B" merge into "AB" and both
// thinking blocks go. The tool message comes before the user's, while the image from the tool
// result takes that result's place between "C" and "D".
test('a request in Chat Completions form', () => {
  // The fixture's tool call has neither an id nor an input, hence the generated `call_0` and the
  // empty object as arguments.
  const call = { id: 'call_0', type: 'function', function: { name: 'find', arguments: '{}' } };
  expectJson(anthropicToChatRequest(request), {
    model: 'm',
    messages: [
      { role: 'system', content: 'One\n\nTwo' },
      { role: 'user', content: 'Hi' },
      { role: 'assistant', content: 'AB', tool_calls: [call] },
      { role: 'tool', tool_call_id: 't', content: '1\n2' },
      { role: 'user', content: [text('C'), { type: 'image_url', image_url: { url: imageUrl } }, text('D')] },
    ],
    max_tokens: 9,
    temperature: 0,
    stop: ['END'],
    tools: [{ type: 'function', function: { name: 'find', description: 'Finds', parameters } }],
    tool_choice: { type: 'function', function: { name: 'find' } },
    parallel_tool_calls: false,
    reasoning_effort: 'high',
    stream: true,
    stream_options: { include_usage: true },
  });
});

const user = (...content: object[]) => ({ type: 'message', role: 'user', content });
const inputText = (text: string) => ({ type: 'input_text', text });
const assistant = (text: string) => ({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] });

// Here the order around calls is kept: "A" stays before the function call and "B" after it. The
// sealed reasoning still precedes "A", because text is held back until a call or the end of the
// message. The web search tool survives in this form.
test('a request in Responses form', () => {
  expectJson(anthropicToResponsesRequest(request), {
    model: 'm',
    input: [
      user(inputText('Hi')),
      { type: 'reasoning', encrypted_content: 'sealed', summary: [] },
      assistant('A'),
      { type: 'function_call', call_id: '', name: 'find', arguments: '{}' },
      assistant('B'),
      user(inputText('C')),
      { type: 'function_call_output', call_id: 't', output: '1\n2' },
      user({ type: 'input_image', image_url: imageUrl }, inputText('D')),
    ],
    instructions: 'One\n\nTwo',
    max_output_tokens: 9,
    temperature: 0,
    tools: [
      { type: 'function', name: 'find', description: 'Finds', parameters, strict: false },
      { type: 'web_search', filters: { allowed_domains: ['a.test'] }, user_location: { city: 'Oslo' } },
    ],
    tool_choice: { type: 'function', name: 'find' },
    parallel_tool_calls: false,
    reasoning: { effort: 'high' },
    store: false,
    include: ['reasoning.encrypted_content'],
    stream: true,
  });
});

// The names `constructor` and `toString` exist on every plain object, so a lookup that follows the
// prototype chain would wrongly find a value for them. The second row has no tools, so its choice
// is dropped while the parallel flag stays.
test.each([
  [{ stream: 'true', stop_sequences: [], output_config: { effort: 'constructor' } }, {}],
  [{ tool_choice: { type: 'any', disable_parallel_tool_use: true } }, { parallel_tool_calls: false }],
  [{ tools: [tool], tool_choice: { type: 'tool' } }, { tool_choice: 'required' }],
  [{ tools: [tool], tool_choice: { type: 'none' } }, { tool_choice: 'none' }],
  [{ tools: [tool], tool_choice: { type: 'toString' } }, {}],
])('the options %j become %j', (options, expected) => {
  // Takes out the parts that aren't options, so each row lists only the options it expects.
  const { model: _, messages: __, tools: ___, ...mapped } = anthropicToChatRequest(options);
  expect(mapped).toEqual(expected);
});

// "ERROR: gone" already starts with the word, in any case, and stays as it is. In "Errors found"
// the "s" prevents a word boundary, so the prefix is added.
test.each([
  ['ERROR: gone', 'ERROR: gone'],
  ['Errors found', 'Error: Errors found'],
])('the failed tool result %j comes first, as %j', (content, expected) => {
  // The result sits between two texts to show that it moves ahead of them. Without an image, the
  // texts collapse into the plain string "ab".
  const blocks = [text('a'), { type: 'tool_result', is_error: true, content }, text('b')];
  expect(anthropicToChatRequest({ messages: [{ role: 'user', content: blocks }] }).messages).toEqual([
    { role: 'tool', tool_call_id: '', content: expected },
    { role: 'user', content: 'ab' },
  ]);
});

test('earlier web searches are replayed as text, with at most ten results', () => {
  // One more than the limit, so `u10` has to be cut. The first has no title and must show its URL
  // instead.
  const results = Array.from({ length: 11 }, (_, i) => ({
    type: 'web_search_result',
    url: `u${i}`,
    title: i ? 'T' : '',
  }));
  // The last block holds an error object in place of a list and must add no line.
  const content = [
    { type: 'server_tool_use', name: 'web_search', input: { query: 'tides' } },
    { type: 'web_search_tool_result', content: results },
    { type: 'web_search_tool_result', content: { error_code: 'unavailable' } },
  ];
  const lines = ['[searched the web: tides]', '[web search results]', '- u0 (u0)'];
  // Nine lines, `u1` to `u9`, which make ten together with `u0`.
  lines.push(...results.slice(1, 10).map(({ url }) => `- T (${url})`));
  const { input } = anthropicToResponsesRequest({ messages: [{ role: 'assistant', content }] });
  expect(input).toEqual([assistant(lines.join('\n'))]);
});
