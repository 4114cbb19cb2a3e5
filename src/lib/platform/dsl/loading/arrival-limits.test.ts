/*
 * Checks that a document with one oversized part is refused on arrival with the path of that part,
 * while the loader for stored documents still accepts the same document. Each case goes beyond one
 * limit and names the path to be reported.
 */
import { expect, test } from 'vitest';
import { appSpec } from '#test/support/data/platform-data.ts';
import { oversizedPart } from './arrival-limits.ts';
import { parseStoredAppSpec } from './load-spec.ts';

const operation = { description: '', body: 'async () => 1' };
const names = (count: number) => Array.from({ length: count }, (_, index) => `name${index}`);
/**
 * A record with `count` distinct keys that share one value: fields(2, 1) is { name0: 1, name1: 1
 * }.
 */
const fields = (count: number, value: unknown) => Object.fromEntries(names(count).map(name => [name, value]));

// The first two cases exceed the limits of the whole document: 20,000 rows of 13 fields are
// 260,000 values, over 250,000, and 6,000,000 characters are over 5,242,880. The others have to
// stay below those, since the whole is checked first. The expression has 1 + 5000 * 4 = 20,001
// characters, over 10,000.
test.each([
  ['data', { data: { collections: { notes: { schema: {}, seed: Array(20_000).fill(fields(13, 1)) } } } }],
  ['pages', { pages: { main: { type: 'Page', children: [{ type: 'Text', content: 'x'.repeat(6_000_000) }] } } }],
  ['data.collections', { data: { collections: fields(3000, { schema: {} }) } }],
  ['data.collections.notes.unique', { data: { collections: { notes: { schema: {}, unique: names(300) } } } }],
  ['access.roles', { access: { roles: names(40_000).map(id => ({ id, label: id })) } }],
  ['session.titleHint.expression', { session: { titleHint: { expression: `1${' + 1'.repeat(5000)}` } } }],
  ['operations.send.body', { operations: { send: { ...operation, body: `${operation.body}${' '.repeat(60_000)}` } } }],
  ['operations.send.paramsSchema', { operations: { send: { ...operation, paramsSchema: fields(64_000, 'string') } } }],
  ['meta.name', { meta: { id: 'app', name: 'x'.repeat(201) } }],
  ['meta.name.en', { meta: { id: 'app', name: { en: 'x'.repeat(201) } } }],
  ['meta.description', { meta: { id: 'app', name: 'App', description: 'x'.repeat(500_000) } }],
])('an arriving document is refused for its %s, and an installed one still opens', (path, part) => {
  const document = appSpec(part);
  expect(oversizedPart(document)).toBe(path);
  expect(parseStoredAppSpec(document)).toBeTypeOf('object');
});

test('ordinary documents are within all limits', () => {
  expect(oversizedPart(appSpec({ operations: { send: operation }, session: { titleHint: {} } }))).toBeUndefined();
  // Input that isn't even a record must give no path instead of throwing.
  expect(oversizedPart('text')).toBeUndefined();
});
