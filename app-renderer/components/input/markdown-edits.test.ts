import { expect, test } from 'vitest';
import { type Edited, prefixLine, type Selected, wrapSelection } from './markdown-edits.ts';

/** Edits a text in which "[" and "]" stand around the selection, and shows the caret of the result as "|". */
function edit(marked: string, change: (selected: Selected) => Edited): string {
  const [before = '', selected = '', after = ''] = marked.split(/[[\]]/);
  const { text, caret } = change({
    text: before + selected + after,
    start: before.length,
    end: (before + selected).length,
  });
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
