/*
 * Checks that `captureUsageStream` passes a body through unchanged while it gathers token counts.
 * The table feeds it event streams and plain JSON, some cut in the middle of a key, and compares
 * what the callback receives. The last test leaves early and expects no callback.
 */
import { expect, test, vi } from 'vitest';
import { captureUsageStream } from './capture.ts';

const streamOf = (...chunks: string[]) =>
  new ReadableStream<Uint8Array>({
    start(controller) {
      for (const chunk of chunks) controller.enqueue(Buffer.from(chunk));
      controller.close();
    },
  });

// In the first row the input count starts at 9, ignores the string "1" and ends at 1000, while the
// output count stays at 250 when a 3 arrives.
test.each([
  {
    name: 'later counts replace earlier ones, but output never goes down',
    type: 'text/event-stream',
    chunks: [
      'data: {"message":{"model":"m","usage":{"input_tokens":9,"cache_creation_input_tokens":4}}}\r\ndata: {"usage": broken\n',
      'data: {"usage":{"output_tokens":250,"input_tokens":"1"}}\n: {"usage":{"output_tokens":999}}\ndata: {"us',
      'age":{"output_tokens":3,"input_tokens":1000}}',
    ],
    counts: [1000, 250, 0, 4, 'm'],
  },
  {
    name: 'JSON',
    type: null,
    chunks: ['{"model":"m","usage":{"cache_read_', 'input_tokens":5}}'],
    counts: [0, 0, 5, 0, 'm'],
  },
  {
    name: 'JSON over the limit counts as zeros',
    type: null,
    chunks: [`{"usage":{"input_tokens":5},"text":"${'x'.repeat(4 * 1024 * 1024)}`, '"}'],
    counts: [0, 0, 0, 0, ''],
  },
])('$name', async ({ type, chunks, counts }) => {
  // Rejects on purpose: the stream catches it, so the text below still arrives in full.
  const onComplete = vi.fn().mockRejectedValue(new Error('must not fail the body'));
  const text = await new Response(captureUsageStream(streamOf(...chunks), type, onComplete)).text();
  expect(text === chunks.join('')).toBe(true);
  // The values follow the key order of the usage object: input, output, cache read, cache write,
  // model. The single entry also proves a single call.
  expect(onComplete.mock.calls.map(([usage]) => Object.values(usage))).toEqual([counts]);
});

test('a body that has fully arrived but was not read to its end is not completed', async () => {
  const onComplete = vi.fn();
  const reader = captureUsageStream(streamOf('{}'), null, onComplete).getReader();
  await reader.read();
  // Without read-ahead, waiting here triggers no second pull, so the source's end is still unseen
  // when the reader cancels.
  await new Promise(setImmediate);
  await reader.cancel();
  expect(onComplete).not.toHaveBeenCalled();
});
