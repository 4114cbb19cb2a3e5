/*
 * Feeds short event sequences through the block functions and checks the resulting lists. The
 * cases also pin that inputs stay unmodified and that an event without effect returns the same
 * array.
 */
import { expect, test } from 'vitest';
import {
  answerQuestionBlock,
  appendQuestionBlock,
  appendTextBlock,
  appendThinkingBlock,
  appendToolBlock,
  finalTextOf,
  markLastToolError,
  setLastToolResult,
  type TranscriptBlock,
} from './transcript-blocks.ts';

test('cumulative text replaces the last block; unrelated text starts a new one', () => {
  let blocks: readonly TranscriptBlock[] = [];
  // `Hello` extends `Hel` and replaces it, the empty text is ignored, and `World` doesn't start
  // with `Hello`, so it opens a second block.
  for (const text of ['Hel', 'Hello', '', 'World']) blocks = appendTextBlock(blocks, text);
  // This text does extend `World`, but the kind differs, so it can't replace that block.
  blocks = appendThinkingBlock(blocks, 'World again');
  const before = blocks;
  expect(appendTextBlock(blocks, '')).toBe(before);
  expect(blocks).toEqual([
    { kind: 'text', text: 'Hello' },
    { kind: 'text', text: 'World' },
    { kind: 'thinking', text: 'World again' },
  ]);
  expect([finalTextOf(blocks), finalTextOf([])]).toEqual(['World', '']);
});

test('results and errors attach to the last tool call, even after later blocks', () => {
  // Index 1 is tool `b`, the last call, although a text block follows it.
  const call = appendTextBlock(appendToolBlock(appendToolBlock([], { name: 'a' }), { name: 'b' }), 'x');
  expect(setLastToolResult(call, 1, false)[1]).toEqual({ kind: 'tool', name: 'b', result: 1 });
  expect(markLastToolError(call)[1]).toEqual({ kind: 'tool', name: 'b', isError: true });
  expect(setLastToolResult(call, 1, true)[1]).toEqual({ kind: 'tool', name: 'b', result: 1, isError: true });
  // The patches above went into copies.
  expect(call[1]).toEqual({ kind: 'tool', name: 'b' });
  expect(markLastToolError([])).toEqual([]);
});

test('an answer updates only the question with its id', () => {
  const question = (questionId: string) => ({ questionId, questions: [{ question: 'Colour?' }] });
  const asked = appendQuestionBlock(appendQuestionBlock([], question('1')), question('2'));
  const answers = { 'Colour?': 'Blue' };
  expect(answerQuestionBlock(asked, '1', answers)).toEqual([
    { kind: 'question', ...question('1'), status: 'answered', answers },
    { kind: 'question', ...question('2'), status: 'pending' },
  ]);
});
