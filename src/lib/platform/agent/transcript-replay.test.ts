/*
 * Replays small hand-made transcripts and compares the complete chat messages, then tests the text
 * helpers on their own. The builders below produce entries in the stored shape; their fixed ids
 * make it visible which entry a message took its id from.
 */
import { expect, test } from 'vitest';
import {
  parseAskUserQuestionAnswers,
  replayEntries,
  stripPromptContext,
  stripToolName,
  type TranscriptEntry,
} from './transcript-replay.ts';

const user = (content: unknown, more = {}): TranscriptEntry => ({
  type: 'user',
  uuid: 'u',
  message: { content },
  ...more,
});
const assistant = (...content: object[]): TranscriptEntry => ({ type: 'assistant', uuid: 'a', message: { content } });
const text = (text: string) => ({ type: 'text', text });
/**
 * The id defaults to the name; cases that attach results pass their own.
 */
const call = (name: string, input: unknown, id = name) => ({ type: 'tool_use', id, name, input });
const result = (tool_use_id: string, content: unknown, more = {}) => ({
  type: 'tool_result',
  tool_use_id,
  content,
  ...more,
});
/**
 * A separator followed by a known opener, so replay cuts it off.
 */
const seed = '\n\n---\nStyle seed for this app: blue';

test('a turn becomes one message, with each result attached to its tool call', () => {
  // The results arrive in reverse order and are matched by id; `9` belongs to no call and is
  // dropped. Their user entry has no text, so it doesn't end the reply, and `Here` joins the same
  // message.
  const messages = replayEntries([
    user('Find it'),
    assistant({ type: 'thinking', thinking: 'Hm' }, text('Looking')),
    assistant(call('mcp__kivo__search', { q: 1 }, '1'), call('read', {}, '2')),
    user([result('2', [text('no')], { is_error: true }), result('1', 'yes'), result('9', 'lost')]),
    { type: 'kivo:thinking-meta', durations: [1200] },
    assistant(text('Here')),
    { type: 'summary' },
  ]);
  expect(messages).toEqual([
    { id: 'u', role: 'user', text: 'Find it' },
    {
      id: 'a',
      role: 'assistant',
      text: 'Here',
      status: 'done',
      tools: [{ name: 'search' }, { name: 'read', isError: true }],
      blocks: [
        { kind: 'thinking', text: 'Hm', durationMs: 1200 },
        { kind: 'text', text: 'Looking' },
        { kind: 'tool', name: 'search', input: { q: 1 }, result: 'yes' },
        { kind: 'tool', name: 'read', input: {}, result: [text('no')], isError: true },
        { kind: 'text', text: 'Here' },
      ],
    },
  ]);
});

test('user messages show the typed prompt and hide generated entries', () => {
  const anchor = { type: 'kivo:user-prompt', text: 'Typed', attachments: [{ id: 'f' }] };
  // The first prompt entry supplies text and attachments for one user entry only, so `Bare` has no
  // attachments. Hook feedback is hidden unless a prompt entry shows that the user typed it. The
  // numeric uuid is unusable, and two messages exist by then, hence `synthetic-user-2`.
  const messages = replayEntries([
    anchor,
    user(`Typed${seed}`),
    user(`Bare${seed}`),
    user('Stop hook feedback: go on'),
    { type: 'kivo:user-prompt', text: 'Stop hook feedback: mine', attachments: [] },
    user([text('Stop hook feedback: mine'), text('more')], { uuid: 5 }),
    user('generated', { isMeta: true }),
    user('summary', { isCompactSummary: true }),
    assistant(text('No response requested.')),
    user(''),
    { type: 'user', message: null },
  ]);
  expect(messages).toEqual([
    { id: 'u', role: 'user', text: 'Typed', attachments: [{ id: 'f' }] },
    { id: 'u', role: 'user', text: 'Bare' },
    { id: 'synthetic-user-2', role: 'user', text: 'Stop hook feedback: mine' },
  ]);
});

const blocksOf = (...entries: TranscriptEntry[]) =>
  replayEntries(entries).flatMap(message => (message.role === 'assistant' ? message.blocks : []));

const questions = [{ question: 'Colour?' }];
// A failed result or one without pairs leaves the question pending. Answers already in the call's
// input win over the result's text.
test.each([
  [{ questions }, '"Colour?"="Blue"', {}, { status: 'answered', answers: { 'Colour?': 'Blue' } }],
  [{ questions }, '"Colour?"="Blue"', { is_error: true }, { status: 'pending' }],
  [{ questions }, 'dismissed', {}, { status: 'pending' }],
  [
    { questions, answers: { 'Colour?': 'Red' } },
    '"Colour?"="Blue"',
    {},
    { status: 'answered', answers: { 'Colour?': 'Red' } },
  ],
])('a question %j answered with %s', (input, answer, more, expected) => {
  const blocks = blocksOf(assistant(call('AskUserQuestion', input, 'q')), user([result('q', answer, more)]));
  expect(blocks).toEqual([{ kind: 'question', questionId: 'q', questions, ...expected }]);
});

test('invalid thinking durations are skipped without shifting the others', () => {
  const [thinking, block] = [
    { type: 'thinking', thinking: 'x' },
    { kind: 'thinking', text: 'x' },
  ];
  // The negative value uses up its place, so 300 still goes to the third block.
  const times = { type: 'kivo:thinking-meta', durations: [1200, -5, 300] };
  expect(blocksOf(assistant(thinking, thinking, thinking), times)).toEqual([
    { ...block, durationMs: 1200 },
    block,
    { ...block, durationMs: 300 },
  ]);
});

test('only known context sections are stripped from a prompt', () => {
  // The user's own text contains the separator, but no known opener follows it, so that part must
  // stay.
  const typed = 'A\n\n---\nB';
  expect([stripPromptContext(typed + seed), stripPromptContext(typed)]).toEqual([typed, typed]);
});

test('answers to known questions may contain quotes', () => {
  // The pairs stand in another order than the questions, and the quotes around `hi` don't end the
  // answer.
  const answers = 'Answers: "B?"="x", "A?"="say "hi"", done';
  expect(parseAskUserQuestionAnswers(answers, [{ question: 'A?' }, { question: 'B?' }])).toEqual({
    'A?': 'say "hi"',
    'B?': 'x',
  });
  // `B?` isn't among these questions, so the general pattern applies, and the later of two equal
  // keys wins.
  expect(parseAskUserQuestionAnswers('"B?"="x" "B?"="y"', questions)).toEqual({ 'B?': 'y' });
  expect(parseAskUserQuestionAnswers('none', questions)).toBeNull();
});

test('strips the MCP server prefix from a tool name', () => {
  // A server name that contains an underscore doesn't match the pattern, so the second name stays
  // whole.
  expect(['mcp__kivo__db.query', 'mcp__my_server__x', 'Read'].map(stripToolName)).toEqual([
    'db.query',
    'mcp__my_server__x',
    'Read',
  ]);
});
