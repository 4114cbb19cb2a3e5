/*
 * Runs `escapeLog` over a silenced `console.warn` and checks the text that reaches it.
 */
import { expect, test, vi } from 'vitest';
import { escapeLog } from './escaped-log.ts';

test('what is logged can give the terminal no commands', () => {
  const printed = vi.spyOn(console, 'warn').mockReturnValue();
  const { log, warn, error } = console;
  try {
    // The spy must already be installed, because `escapeLog` captures the current console methods
    // as its printers.
    escapeLog();
    console.warn('%s failed:', '\x1b]52;c;eA==\x07', new TypeError('a\n\x9b2Jé'));
  } finally {
    Object.assign(console, { log, warn, error });
  }
  const [pattern, text] = printed.mock.lastCall ?? [];
  expect([pattern, text]).toEqual([
    '%s',
    expect.stringContaining('\\x1b]52;c;eA==\\x07 failed: TypeError: a\n\\x9b2Jé'),
  ]);
});
