import { expect, test } from 'vitest';
import { keepEqualRows } from './keep-equal-rows.ts';

const ann = { _id: 'a', tags: [{ name: 'x' }], age: 1 };
const bea = { _id: 'b', tags: [], age: 2 };

test.each([
  ['reordered', [bea, ann], [true, true]],
  ['removed', [ann], [true]],
  ['inserted', [{ _id: 'c' }, ann, bea], [false, true, true]],
  ['changed deep inside', [{ ...ann, tags: [{ name: 'y' }] }, bea], [false, true]],
  ['given a field', [{ ...ann, more: null }, bea], [false, true]],
  ['given another field order', [{ _id: 'a', age: 1, tags: ann.tags }, bea], [false, true]],
])('when a row is %s, exactly the equal rows keep their identity', (_, next, kept) => {
  const previous: unknown[] = [ann, bea];
  const rows = keepEqualRows(previous, structuredClone(next));
  expect(JSON.stringify(rows)).toBe(JSON.stringify(next));
  expect(rows.map(row => previous.includes(row))).toEqual(kept);
});

test.each([[[ann, bea]], [[{ total: 3 }, 'text']], [{ rows: [ann] }]])('equal data %j keeps its identity', previous => {
  expect(keepEqualRows(previous, structuredClone(previous))).toBe(previous);
});
