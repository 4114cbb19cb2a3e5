/*
 * Table-driven checks of the sample-data helpers. Each test calls one pure function with literal
 * input, so the cases share no state and can run in any order.
 */
import { expect, test } from 'vitest';
import { MINIMAL_SAMPLE } from '#test/documents/preview-samples.ts';
import { avatarInitial, hslToHex, priceOf, truncateByWidth, weekdayLabels } from './sample-data.ts';

test('HSL converts to hex', () => {
  expect([hslToHex(220, 65, 45), hslToHex(0, 100, 50)]).toEqual(['#285abd', '#ff0000']);
});

test.each([
  ['今週のよてい', '月'],
  ['本周安排', '周一'],
  ['This week', 'Mon'],
])('the subtitle "%s" starts the week with %s', (subtitle, monday) => {
  expect(weekdayLabels({ ...MINIMAL_SAMPLE, subtitle })[0]).toBe(monday);
});

test.each([
  ['一二三四五六', '一二三四五…'],
  ['ten chars!', 'ten chars!'],
  ['😀😀😀😀😀😀', '😀😀😀😀😀…'],
])('"%s" is truncated to ten columns as "%s"', (text, cut) => {
  expect(truncateByWidth(text, 10)).toBe(cut);
});

// Index 7 wraps to 1 in the six fallback letters, which gives M. "Kitchen" passes as a name
// because the text is cut at the dot before the digit check.
test.each([
  ['Kitchen · Level 2', 'K'],
  ['Room 101', 'M'],
  ['A long sentence', 'M'],
  ['', 'M'],
])('the avatar of "%s" shows %s', (text, initial) => {
  expect(avatarInitial(text, 7)).toBe(initial);
});

test.each([
  ['Large, $ 4.50 each', '$ 4.50'],
  ['招牌 28元', '28元'],
  ['ask the waiter', 'ask the wa…'],
  ['', undefined],
])('the price in "%s" is %s', (text, price) => {
  expect(priceOf(text)).toBe(price);
});
