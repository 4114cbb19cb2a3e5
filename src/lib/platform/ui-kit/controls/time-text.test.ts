import { expect, test } from 'vitest';
import { formatRelativeTime } from './time-text.tsx';

test.each([
  [-30, 'now'],
  [30, 'now'],
  [-90, '1m ago'],
  [90, 'in 1m'],
  [-7200, '2h ago'],
  [7300, 'in 2h'],
  [-3 * 86_400, '12/28/2025'],
  [86_400, '1/1/2026'],
])('%i seconds from now', (seconds, expected) => {
  const now = new Date(2025, 11, 31, 12).getTime();
  expect(formatRelativeTime(new Date(now + seconds * 1000), now, 'en')).toBe(expected);
});
