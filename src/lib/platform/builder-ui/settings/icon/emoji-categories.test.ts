/*
 * Checks the emoji lists by their counts and by the form of their entries.
 */
import { expect, test } from 'vitest';
import { emojiCategories } from './emoji-categories.ts';

test('every category has its size, and every entry is a single emoji', () => {
  const lists = emojiCategories.map(({ key, emojis }) => [key, emojis.split(' ')] as const);
  // Gives the entries and the distinct ones of each category. "smileys 83 82" means that one emoji
  // is listed twice.
  expect(lists.map(([key, entries]) => `${key} ${entries.length} ${new Set(entries).size}`)).toEqual([
    'smileys 83 82',
    'gestures 68 68',
    'animals 81 81',
    'nature 49 49',
    'food 91 91',
    'activity 72 72',
    'travel 101 101',
    'objects 135 135',
    'symbols 100 100',
  ]);
  // One emoji code point, optionally followed by the variation selector U+FE0F. An empty entry
  // from a double space would fail here as well.
  expect(lists.flatMap(([, entries]) => entries).filter(entry => !/^\p{Emoji}\uFE0F?$/u.test(entry))).toEqual([]);
});
