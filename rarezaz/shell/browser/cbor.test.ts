/*
 * Round-trips a message through `encode` and `decode`, then decodes handwritten bytes in forms
 * that `encode` never writes.
 */
import { expect, test } from 'vitest';
import { contentLength, decode, ENVELOPE_BYTES, encode } from './cbor.ts';

test('a message arrives as it was sent', () => {
  const message = {
    numbers: [0, 23, 24, -1, -500, 2 ** 31 - 1, -(2 ** 31), 2 ** 31, 0.5],
    texts: ['', 'Notes', '家計簿 🏠', 'x'.repeat(70_000)],
    others: [true, false, null, {}, []],
    bytes: Buffer.of(0, 128, 255),
    ['__proto__']: { isOwn: true },
  };
  // `toStrictEqual` below tells an undefined member from a missing one, so `left` has to be
  // dropped while encoding.
  const sent = encode({ ...message, left: undefined });
  expect(contentLength(sent)).toBe(sent.length - ENVELOPE_BYTES);
  expect(decode(sent)).toStrictEqual(message);
});

test('the browser’s shorter forms are read', () => {
  // {"n": 500, "text": "é" in UTF-16}, whose numbers and lengths take no more bytes than needed.
  expect(decode(Buffer.from('bf616e1901f46474657874' + '42e900ff', 'hex'))).toEqual({ n: 500, text: 'é' });
});
