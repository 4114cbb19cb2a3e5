/*
 * Pins the exact line and ghost of the typewriter, and its step sizes at the borders between
 * speeds.
 */
import { expect, test } from 'vitest';
import { advanceTyped, splitThinkingTail } from './thinking-tail.ts';

// In the wide-character case `字b` takes three columns. Ghost characters are dropped whole, so two
// of the 38 go and 36 stay.
test.each([
  ['collapses whitespace and stops at the typed length', 'a \n\t b and more', 6, 'a b', ''],
  ['keeps a full line', 'a'.repeat(76), 76, 'a'.repeat(76), ''],
  ['types over the previous line', `${'a'.repeat(76)}bbbb`, 80, 'bbbb', 'a'.repeat(72)],
  ['counts wide characters twice', `${'語'.repeat(38)}字b`, 40, '字b', '語'.repeat(36)],
  ['never shows half a surrogate pair', 'a😀', 2, 'a', ''],
])('the tail %s', (_, text, typed, line, ghost) => {
  expect(splitThinkingTail(text, typed)).toEqual({ line, ghost });
});

// Being 400 behind already gives 8, not 24.
test('the typewriter slows down as it catches up, and never overshoots', () => {
  const steps = [401, 400, 121, 120, 1, 0].map(behind => advanceTyped(1000 - behind, 1000) - (1000 - behind));
  expect(steps).toEqual([24, 8, 8, 2, 1, 0]);
});
