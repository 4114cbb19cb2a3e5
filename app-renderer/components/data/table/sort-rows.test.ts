/*
 * Checks `sortRows` on a single column, where empty cells, mixed types and the locale decide the
 * order, and on rows with two criteria, where ties do.
 */
import { expect, test } from 'vitest';
import { sortRows } from './sort-rows.ts';

const sorted = (values: readonly unknown[], descending = false, locale = 'en'): unknown[] =>
  sortRows(
    values.map(field => ({ value: { field } })),
    [{ field: 'field', descending }],
    locale,
  ).map(row => row.value.field);

test.each([
  ['numbers', [39.15, 39.9, -2, 12.35, 12.5, 9.99], [-2, 9.99, 12.35, 12.5, 39.15, 39.9]],
  [
    'texts',
    ['Zug', 'Ärger', 'item 10', 'Item 9', '2026-02-01', '2026-01-30', '10', '9a', '9'],
    ['9', '9a', '10', '2026-01-30', '2026-02-01', 'Ärger', 'Item 9', 'item 10', 'Zug'],
  ],
  ['both', ['b', 10, 'a 2', 9, true], [9, 10, 'a 2', 'b', true]],
  ['numbers of which some are texts', [12.5, '9.75', 3, '10', -2, 'n/a'], [-2, 3, '9.75', '10', 12.5, 'n/a']],
])('%s sort in the order that people expect, with empty cells last in both directions', (_, values, order) => {
  // These four come first in the input, so they have to move. Their own order is the same both
  // times, since the direction applies only between cells with content.
  const empty = [undefined, '', null, []];
  const mixed = [...empty, ...values];
  expect(sorted(mixed)).toEqual([...order, ...empty]);
  expect(sorted(mixed, true)).toEqual([...order.toReversed(), ...empty]);
});

test('texts sort in the order of their language', () => {
  expect(sorted(['Öl', 'Zug'], false, 'de')).toEqual(['Öl', 'Zug']);
  expect(sorted(['Öl', 'Zug'], false, 'sv')).toEqual(['Zug', 'Öl']);
});

test('a later criterion breaks ties, and full ties keep their order even when descending', () => {
  const rows = ['a2x', 'b1', 'a1', 'a2y'].map(name => ({ name, value: { letter: name[0], digit: name[1] } }));
  const criteria = [
    { field: 'letter', descending: false },
    { field: 'digit', descending: true },
  ];
  // The sort by digit, descending, gives a2x, a2y, b1, a1. The sort by letter then keeps that
  // order within each letter. a2x and a2y tie in both, so only their input order separates them.
  expect(sortRows(rows, criteria).map(row => row.name)).toEqual(['a2x', 'a2y', 'a1', 'b1']);
});
