/*
 * Checks `sortKeys` only through the order that `<` gives its keys, once against the table
 * library's own comparison and otherwise against fixed lists.
 */
import { type Row, sortingFns } from '@tanstack/react-table';
import { expect, test } from 'vitest';
import { sortKeys } from './sort-keys.ts';

function sorted(values: readonly unknown[]): unknown[] {
  const keys = sortKeys(values) as number[];
  const compare = (a = 0, b = 0) => Number(a > b) - Number(a < b);
  return [...values.keys()].sort((a, b) => compare(keys[a], keys[b])).map(index => values[index]);
}

test("texts sort in the table library's own alphanumeric order", () => {
  const pieces = ['', 'a', 'B', 'ab', 'a b', '-', '.', '0', '007', '7', '10', '9', 'é', '山'];
  // Three pieces in every order and repetition: 14 × 14 × 14 = 2,744 texts.
  const texts = pieces.flatMap(first => pieces.flatMap(second => pieces.map(third => first + second + third)));
  const row = (value: string) => ({ getValue: () => value }) as unknown as Row<unknown>;
  expect(sorted(texts)).toEqual(texts.toSorted((a, b) => sortingFns.alphanumeric(row(a), row(b), '')));
});

test('numbers sort by value, and missing values come last', () => {
  // Without a text in the list null counts as 0, hence its place between -2 and 1.25.
  expect(sorted([10, undefined, -2, 1.5, 1.25, null, -10])).toEqual([-10, -2, null, 1.25, 1.5, 10, undefined]);
  // One text turns all keys into texts: null gets an empty key, and 'b' precedes '9' since TEXT
  // sorts before NUMBER.
  expect(sorted([undefined, 'b', 10, null, '9'])).toEqual([null, 'b', '9', 10, undefined]);
});
