import { type Row, sortingFns } from '@tanstack/react-table';
import { expect, test } from 'vitest';
import { sortRows } from './sort-rows.ts';

const sorted = (values: readonly unknown[]): unknown[] =>
  sortRows(
    values.map(field => ({ value: { field } })),
    [{ field: 'field', descending: false }],
  ).map(row => row.value.field);

test("texts sort in the table library's own alphanumeric order", () => {
  const pieces = ['', 'a', 'B', 'ab', 'a b', '-', '.', '0', '007', '7', '10', '9', 'é', '山'];
  const texts = pieces.flatMap(first => pieces.flatMap(second => pieces.map(third => first + second + third)));
  const row = (value: string) => ({ getValue: () => value }) as unknown as Row<unknown>;
  expect(sorted(texts)).toEqual(texts.toSorted((a, b) => sortingFns.alphanumeric(row(a), row(b), '')));
});

test('numbers sort by value, and missing values come last', () => {
  expect(sorted([10, undefined, -2, 1.5, 1.25, null, -10])).toEqual([-10, -2, null, 1.25, 1.5, 10, undefined]);
  expect(sorted([undefined, 'b', 10, null, '9'])).toEqual([null, 'b', '9', 10, undefined]);
});

test('a later criterion breaks ties, and full ties keep their order even when descending', () => {
  const rows = ['a2x', 'b1', 'a1', 'a2y'].map(name => ({ name, value: { letter: name[0], digit: name[1] } }));
  const criteria = [
    { field: 'letter', descending: false },
    { field: 'digit', descending: true },
  ];
  expect(sortRows(rows, criteria).map(row => row.name)).toEqual(['a2x', 'a2y', 'a1', 'b1']);
});
