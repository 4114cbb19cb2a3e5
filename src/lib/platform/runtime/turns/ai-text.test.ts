import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FedStream, scriptedTransport } from '#test/fakes/scripted-transport.ts';
import { type AiStreamFrame, TransportError } from '../transport/transport.ts';
import { streamAiGenerate } from './ai-text.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function generate() {
  const start = performance.now();
  const frames = new FedStream<AiStreamFrame>();
  const reports: [at: number, text: string][] = [];
  const result = streamAiGenerate({
    transport: scriptedTransport({ streamAi: () => frames }),
    appId: 'a',
    params: {},
    onText: text => reports.push([performance.now() - start, text]),
  });
  const write = async (text: string, after = 0) => {
    await vi.advanceTimersByTimeAsync(after);
    frames.push({ t: 'delta', text });
    await vi.advanceTimersByTimeAsync(0);
  };
  return { frames, reports, result, write };
}

test('updates are throttled to 80 ms, with the full text at the end', async () => {
  const { frames, reports, result, write } = generate();
  for (const text of 'abcdefghijkl') await write(text, 10);
  await vi.advanceTimersByTimeAsync(5);
  frames.end();
  expect(await result).toEqual({ ok: true, text: 'abcdefghijkl' });
  // The final update supersedes the one due at 170 ms.
  expect(reports).toEqual([
    [10, 'a'],
    [90, 'abcdefgh'],
    [125, 'abcdefghijkl'],
  ]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(reports).toHaveLength(3);
});

test('a whitespace-only reply is an error', async () => {
  const { frames, reports, result, write } = generate();
  await write(' \n');
  frames.end();
  expect(await result).toEqual({
    ok: false,
    error: 'The AI model returned an empty reply. Try again.',
    code: 'ai_empty',
  });
  expect(reports).toEqual([[0, ' \n']]);
});

test('the first error wins', async () => {
  const both = generate();
  both.frames.push({ t: 'error', error: 'Too long', code: 'length' });
  await both.write('more');
  both.frames.fail(new Error('closed'));
  expect(await both.result).toEqual({ ok: false, error: 'Too long', code: 'length' });
  expect(both.reports).toEqual([[0, 'more']]);

  const refused = generate();
  refused.frames.fail(new TransportError('', { status: 402, code: 'no_credit' }));
  expect(await refused.result).toEqual({ ok: false, error: 'stream error', status: 402, code: 'no_credit' });
});
