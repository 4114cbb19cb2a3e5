/*
 * Checks the path from a raw tool call to usable proposals: parsing and repair of the input,
 * recognition of the call in a transcript, and the key that identifies a round. The cases start
 * from one minimal valid input and change a field or two, so an expected value of `valid` means
 * that the change was dropped without harm to the rest. Some checks compare by identity, because
 * the cache must return the same object.
 */
import { expect, test } from 'vitest';
import type { TranscriptBlock } from '#platform/agent/transcript-blocks.ts';
import { parseDesignProposals } from './parse-design-proposals.ts';
import { designProposalsOfBlock, latestProposalKey } from './proposal-blocks.ts';

const preview = { title: 'Notes', items: [{ title: 'One' }, { title: 'Two' }], primaryAction: 'Add' };
/**
 * Only the required fields, so that a repaired option can be compared with the bare one.
 */
const [a, b] = ['A', 'B'].map(id => ({ id, name: `Look ${id}`, signature: 'Plain' }));
const valid = { preview, options: [a, b], recommended: 'A' };
/**
 * `fields` changes option A, `more` the top level of the input.
 */
const withFirst = (fields: object, more = {}) => ({ ...valid, options: [{ ...a, ...fields }, b], ...more });
const json = JSON.stringify;

// `main` is encoded twice, as a list and again as a node inside it. The unknown node type must
// pass too, since the parser checks no more than the shape here.
test('JSON strings are parsed at every level, and numbers sent as strings are converted', () => {
  const node = { type: 'Hologram', depth: 3 };
  const first = { ...a, main: json([json(node)]), palette: json({ hue: '210', mood: 'professional' }) };
  expect(parseDesignProposals(` ${json({ ...valid, preview: json(preview), options: json([first, b]) })}`)).toEqual(
    withFirst({ main: [node], palette: { hue: 210, mood: 'professional' } }),
  );
});

// In the last case the leading space is trimmed before the cut, so 200 letters remain and not 199.
test.each<[string, object, object]>([
  ['drops an unreadable main', withFirst({ main: '[broken' }), valid],
  ['drops an empty main', withFirst({ main: [] }), valid],
  ['drops a main with a root that is no node', withFirst({ main: [{}, 1] }), valid],
  ['drops an unknown archetype and stored-only fields', { ...valid, archetype: 'new', chosen: 'A', seeded: [] }, valid],
  ['strips the label from a name', withFirst({ name: 'Option A: Look A' }), valid],
  ['drops blank feedback', { ...valid, userFeedback: '  ' }, valid],
  [
    'cuts long feedback',
    { ...valid, userFeedback: ` ${'x'.repeat(400)}` },
    { ...valid, userFeedback: 'x'.repeat(200) },
  ],
])('the parser %s', (_, input, expected) => {
  expect(parseDesignProposals(input)).toEqual(expected);
});

// `expect.any(String)` accepts equal arrangements, so the last line checks that they differ. The
// unreadable palette does no harm here, whereas on a web option it rejects the whole set.
test('desktop options lose their web look, and get distinct arrangements and numeric accents', () => {
  const options = [
    { ...a, design: 'swiss', palette: 'junk', accent: '140' },
    { ...b, accent: 'system' },
  ];
  const parsed = parseDesignProposals({ ...valid, archetype: 'library', options })?.options;
  const arrangement = expect.any(String);
  expect(parsed).toEqual([
    { ...a, accent: 140, arrangement },
    { ...b, accent: 'system', arrangement },
  ]);
  expect(parsed?.[0]?.arrangement).not.toBe(parsed?.[1]?.arrangement);
});

// An option sent as a string inside a real array isn't unpacked. The accent "pink" becomes NaN and
// fails validation. The id whose `toString` is no function would throw when formatted, and must
// give undefined instead.
test.each([
  [undefined],
  ['{broken'],
  [[valid]],
  [{ ...valid, options: [a] }],
  [{ ...valid, options: [json(a), b] }],
  [{ ...valid, recommended: 'D' }],
  [{ ...valid, preview: { ...preview, title: undefined } }],
  [withFirst({ palette: 'warm' })],
  [withFirst({ accent: 'pink' }, { archetype: 'library' })],
  [withFirst({ id: { toString: 1 } }, { archetype: 'library' })],
])('invalid input %# gives nothing', input => {
  expect(parseDesignProposals(input)).toBeUndefined();
});

/**
 * `more` comes last, so it can replace the name as well as add a result or an error.
 */
const call = (input: unknown, more = {}): TranscriptBlock => ({
  kind: 'tool',
  name: 'propose_designs',
  input,
  ...more,
});

// Each call builds a new block around the same `valid` object, which is the cache key; hence
// `toBe` for the second block. The failed call gives nothing although its input is already cached,
// because the error is checked first.
test('only a successful call of the tool itself counts, and its proposals survive the arrival of its result', () => {
  const proposals = designProposalsOfBlock(call(valid, { name: 'mcp__kivo__propose_designs' }));
  expect(proposals).toEqual(valid);
  expect(designProposalsOfBlock(call(valid, { result: 'ok' }))).toBe(proposals);
  expect(designProposalsOfBlock(call(valid, { isError: true }))).toBeUndefined();
  expect(designProposalsOfBlock(call(valid, { name: 'propose_designs_v2' }))).toBeUndefined();
});

// The newest message is empty and the one before it ends in an invalid call, so the search goes
// back to `round()`. That one has no appearance, which counts as light and therefore matches the
// light round.
test('the newest valid round gives the key, which changes only with the look of an option', () => {
  const round = (appearance?: string) => call(withFirst({ palette: { hue: 1, mood: 'professional', appearance } }));
  const keyOf = (...messages: TranscriptBlock[][]) => latestProposalKey(messages.map(blocks => ({ id: '', blocks })));
  expect(keyOf([call({})])).toBeUndefined();
  expect(keyOf([round('dark')], [round('dark'), round(), call({})], [])).toBe(keyOf([round('light')]));
  expect(keyOf([round('dark')])).not.toBe(keyOf([round('light')]));
});
