/*
 * Checks that a byte stream becomes events with an id and parsed JSON data however it is cut into
 * chunks, and that frames without parseable data are dropped.
 */
import { expect, test } from 'vitest';
import { type SseEvent, sseEvents, sseSeq } from './sse.ts';

async function read(...chunks: readonly (string | Uint8Array)[]): Promise<SseEvent[]> {
  const body = new ReadableStream({
    start(stream) {
      for (const chunk of chunks) stream.enqueue(Buffer.from(chunk as string));
      stream.close();
    },
  });
  return Array.fromAsync(sseEvents(body));
}

test('parses the same events regardless of chunk boundaries', async () => {
  const text = 'id: 1\ndata: {"name":"Grün 🌱"}\n\nid: 2\ndata: {"a":\ndata:  1}\n\n';
  const events = [
    { id: '1', data: { name: 'Grün 🌱' } },
    { id: '2', data: { a: 1 } },
  ];
  expect(await read(text)).toEqual(events);
  // One byte per chunk cuts through the multi-byte "ü" and "🌱" and between the two newlines that
  // end a frame.
  expect(await read(...Array.from(Buffer.from(text), byte => Uint8Array.of(byte)))).toEqual(events);
});

test('skips malformed frames', async () => {
  // The data 8 is missing from the result because the stream ends before its closing blank line.
  expect(
    await read(': still here\n\n', 'event: x\n\n', 'data:\n\n', 'data: {broken\n\n', 'data: 7\n\n', 'data: 8\n'),
  ).toEqual([{ id: null, data: 7 }]);
  expect(await Array.fromAsync(sseEvents(null))).toEqual([]);
});

test.each([
  ['7', 7],
  ['-1', -1],
  ['7a', null],
  ['1e3', null],
  ['', null],
  [null, null],
])('the id %j gives the sequence number %j', (id, seq) => expect(sseSeq(id)).toBe(seq));
