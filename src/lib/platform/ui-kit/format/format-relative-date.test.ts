/*
 * Fixes `now` and derives each timestamp from it, so that the results don't depend on the clock.
 */
import { expect, test } from 'vitest';
import { formatRelativeDate } from './format-relative-date.ts';

/**
 * Built from local parts, as the formatter reads local dates. Month 5 is June.
 */
const now = new Date(2026, 5, 15, 12);
const minutesAgo = (minutes: number) => new Date(now.getTime() - minutes * 60_000).toISOString();

// 59.5 minutes is still below an hour but rounds to 60.
test.each([
  [null, ''],
  ['soon', ''],
  [minutesAgo(-60), 'now'],
  [minutesAgo(0.9), 'now'],
  [minutesAgo(59.5), '60 minutes ago'],
  [minutesAgo(90), '2 hours ago'],
  [minutesAgo(24 * 60), 'yesterday'],
  [minutesAgo(7 * 24 * 60), 'Jun 8'],
  [minutesAgo(365 * 24 * 60), 'Jun 15, 2025'],
])('formats %s as "%s"', (iso, text) => {
  expect(formatRelativeDate(iso, 'en', now.getTime())).toBe(text);
});
