import { expect, test } from 'vitest';
import { searchEntries } from './palette-entries.ts';

test.each([
  ['no', ['n-o', 'Minor', 'New note', 'Notes', 'On'], ['Notes', 'New note', 'Minor', 'n-o']],
  ['nn', ['Open notes', 'New note', 'Note'], ['Open notes', 'New note']],
  ['ist', ['Oslo', 'İstanbul'], ['İstanbul']],
  // A hint counts half, on top of the label.
  ['no', ['x/minor', 'x/note', 'Minor', 'Minor/note', 'Note'], ['Minor/note', 'Note', 'Minor', 'x/note', 'x/minor']],
])('"%s" orders %j as %j', (query, texts, expected) => {
  const entries = texts.map(text => ({ text, label: text.split('/')[0] as string, hint: text.split('/')[1] }));
  expect(searchEntries(entries, query).map(({ text }) => text)).toEqual(expected);
});

test('at most 50 entries are listed, truncated after sorting', () => {
  const entries = [...Array.from({ length: 60 }, () => ({ label: 'ba' })), { label: 'a' }];
  expect(searchEntries(entries, '')).toHaveLength(50);
  expect(searchEntries(entries, 'a')).toEqual([{ label: 'a' }, ...entries.slice(0, 49)]);
});
