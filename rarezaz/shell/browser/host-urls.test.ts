/*
 * Checks which part of a ten-byte body `sliceRange` returns for each Range header, and that an
 * error response passes through.
 */
import { expect, test } from 'vitest';
import { sliceRange } from './host-urls.ts';

const whole = { status: 200, headers: { 'content-length': '10', ETag: 'x' }, body: '0123456789' };

// For example, `bytes=-3` starts at 10 - 3 = 7, while `bytes=4-2` would end at 3, before its
// start, hence 416.
test.each([
  [undefined, 200, '0123456789', undefined],
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-3', 206, '789', 'bytes 7-9/10'],
  ['bytes=0-0', 206, '0', 'bytes 0-0/10'],
  ['bytes=5-100', 206, '56789', 'bytes 5-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['bytes=4-2', 416, '', 'bytes */10'],
  // Servers may ignore multi-range requests.
  ['bytes=0-1,4-5', 200, '0123456789', undefined],
])('the range %s of ten bytes', (range, status, text, contentRange) => {
  const answer = sliceRange(whole, range);
  expect([answer.status, Buffer.from(answer.body).toString()]).toEqual([status, text]);
  expect(answer.headers['Content-Range']).toBe(contentRange);
  // `Headers` joins names that differ only in case, so a leftover `content-length` would give `10,
  // 3`.
  expect(new Headers(answer.headers).get('content-length')).toBe(status === 416 ? null : String(text.length));
});

test('an error response ignores the range', () => {
  expect(sliceRange({ status: 404, body: 'not found' }, 'bytes=0-1')).toMatchObject({ status: 404, headers: {} });
});
