/*
 * The timestamps name no time zone, so they parse as local noon and the expected day holds
 * anywhere.
 */
import { expect, test } from 'vitest';
import { formatDate } from './format-date.ts';

test.each([
  ['2025-06-15T12:00', 'en', 'Jun 15, 2025'],
  ['2025-06-15T12:00', 'ja', '2025年6月15日'],
  [null, 'en', ''],
  ['soon', 'en', ''],
])('formats %s in %s as "%s"', (iso, locale, text) => {
  expect(formatDate(iso, locale)).toBe(text);
});
