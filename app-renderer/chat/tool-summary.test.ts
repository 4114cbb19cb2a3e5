/*
 * Checks the label of a tool chip for the kinds of input a call can have, at and around the length
 * limits.
 */
import { expect, test } from 'vitest';
import { toolChipLabel } from './tool-summary.ts';

// A cut text keeps 59 or 23 characters plus the ellipsis, and an emoji counts as one character.
test.each([
  ['Read', { file_path: 'p'.repeat(61) }, `Read(${'p'.repeat(59)}…)`],
  ['mcp__shell__Bash', { input: { cwd: '/', command: 'ls' } }, 'Bash(ls)'],
  ['Grep', { pattern: 1 }, 'Grep(pattern=1)'],
  [
    'mcp__kivo__find',
    { none: null, query: 'q'.repeat(25), limit: 5, extra: true },
    `find(query=${'q'.repeat(23)}…, limit=5)`,
  ],
  ['save', { rows: [1, 2], where: { a: 1 } }, 'save(rows=[2], where={…})'],
  ['say', '😀'.repeat(61), `say(${'😀'.repeat(59)}…)`],
  ['wait', 0, 'wait(0)'],
  ['constructor', {}, 'constructor'],
  ['stop', null, 'stop'],
])('the chip of %s with %j', (name, input, label) => {
  expect(toolChipLabel(name, input)).toBe(label);
});
