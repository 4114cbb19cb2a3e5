import { expect, test } from 'vitest';
import { prefixLine, type Selected, type TextEdit, wrapSelection } from './markdown-edits.ts';

/** Edits a text in which "[" and "]" stand around the selection, and shows the caret of the result as "|". */
function edit(marked: string, change: (selected: Selected) => TextEdit): string {
  const [before = '', selected = '', after = ''] = marked.split(/[[\]]/);
  const original = before + selected + after;
  const { start, end, replacement, caret } = change({
    text: original,
    start: before.length,
    end: (before + selected).length,
  });
  const text = original.slice(0, start) + replacement + original.slice(end);
  return `${text.slice(0, caret)}|${text.slice(caret)}`;
}

test.each([
  ['a [word] b', 'a **word**| b'],
  ['a [] b', 'a **|** b'],
])('wraps "%s"', (before, after) => {
  expect(edit(before, selected => wrapSelection(selected, '**'))).toBe(after);
});

test.each([
  ['one\ntwo[]\nthree', 'one\n- two|\nthree'],
  ['one\n[]two', 'one\n- |two'],
  ['[]\ntwo', '- |\ntwo'],
  ['o[ne\ntw]o', '- one\ntw|o'],
])('prefixes the line of "%s"', (before, after) => {
  expect(edit(before, selected => prefixLine(selected, '- '))).toBe(after);
});
