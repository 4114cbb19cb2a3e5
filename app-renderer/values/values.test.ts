import { expect, test } from 'vitest';
import { pickField } from './fields.ts';
import { type FieldFormat, formatFieldValue, readableName } from './format-field-value.ts';
import { listItems } from './list-items.ts';
import { normalizeOption } from './options.ts';

test.each<[unknown, FieldFormat | undefined, string]>([
  [null, 'json', '—'],
  ['', 'currency', '—'],
  [0, 'currency', '¥0'],
  [1234.5, 'currency', '¥1,235'],
  ['lots', 'number', 'lots'],
  ['1234.5', 'number', '1,234.5'],
  ['2026-03-05', 'date', '3/5/2026'],
  ['soon', 'date', 'soon'],
  [{ a: [1] }, undefined, '{"a":[1]}'],
  [{ a: 1 }, 'json', '{\n  "a": 1\n}'],
  [false, 'text', 'false'],
])('%j as %s', (value, format, expected) => {
  expect(formatFieldValue(value, format)).toBe(expected);
});

test('a circular value falls back to a placeholder', () => {
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  expect([formatFieldValue(circle), formatFieldValue(circle, 'json')]).toEqual(['[object]', '[object Object]']);
});

test.each([
  ['created_at', 'Created at'],
  ['createdAt', 'Created At'],
  ['due-date', 'Due date'],
])('the caption of %s', (field, caption) => expect(readableName(field)).toBe(caption));

test('list items get unique keys from their id fields', () => {
  const keys = (items: readonly unknown[], itemKey?: string) => listItems(items, itemKey).map(({ key }) => key);
  expect(listItems([1, null, { a: 1 }], undefined).map(({ value }) => value)).toEqual([
    { value: 1 },
    { value: null },
    { a: 1 },
  ]);
  expect(keys([{ id: null, _id: 'x' }, { uuid: 'u' }, { id: {} }, 5])).toEqual(['x', 'u', 2, 3]);
  expect(keys([{ id: 1, code: 'a' }, { id: 2 }], 'code')).toEqual(['a', 2]);
  expect(new Set(keys([{ id: 1 }, { id: 1 }, { id: 1 }])).size).toBe(3);
});

test.each([
  [5, { value: '5', label: '5' }],
  [null, { value: '', label: '' }],
  [{ value: 2 }, { value: '2', label: '2' }],
  [{ label: 'Two' }, { value: '', label: 'Two' }],
  [
    { value: 'a', label: null },
    { value: 'a', label: 'a' },
  ],
])('the option %j', (entry, expected) => expect(normalizeOption(entry)).toEqual(expected));

test('pickField returns a named field even if empty, else the first non-empty candidate', () => {
  const row = { name: '', title: 'Ann' };
  expect([
    pickField(row, 'name', ['title']),
    pickField(row, undefined, ['name', 'title']),
    pickField(row, undefined, ['x']),
  ]).toEqual(['', 'Ann', undefined]);
});
