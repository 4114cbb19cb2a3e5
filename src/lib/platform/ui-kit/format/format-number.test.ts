/*
 * Runs one table of values through the three count formatters, so that their different rounding
 * and clamping can be compared side by side, then checks bytes and credits.
 */
import { expect, test } from 'vitest';
import { formatBytes, formatCompact, formatCount, formatCredits, formatTokenCount } from './format-number.ts';

// Just below a million, 999.999 rounds up to "1000k", since the unit is chosen before rounding.
// Only `formatCompact` neither floors nor clamps, so -5 and 12.9 keep their values there.
test.each([
  [999, '999', '999', '999', '999'],
  [1000, '1k', '1,000', '1,000', '1.0k'],
  [1500, '2k', '1,500', '1,500', '1.5k'],
  [9999, '10k', '9,999', '9,999', '10.0k'],
  [10_000, '10k', '10k', '1万', '10.0k'],
  [12_345, '12k', '12k', '1.2万', '12.3k'],
  [999_999, '1000k', '1000k', '100万', '1000.0k'],
  [1_000_000, '1M', '1M', '100万', '1.0M'],
  [1_000_001, '1.0M', '1M', '100万', '1.0M'],
  [1_250_000, '1.3M', '1.3M', '125万', '1.3M'],
  [-5, '0', '0', '0', '-5'],
  [12.9, '12', '12', '12', '12.9'],
])('%d as a token quota, a statistic (ja, zh) and a token total', (value, ...texts) => {
  expect([
    formatTokenCount(value),
    formatCount(value, 'ja'),
    formatCount(value, 'zh-Hans'),
    formatCompact(value),
  ]).toEqual(texts);
});

// A single byte is raised to 1 KB, while zero and NaN give "0 KB".
test.each([
  [0, '0 KB'],
  [Number.NaN, '0 KB'],
  [1, '1 KB'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.0 MB'],
  [1_073_741_824, '1.00 GB'],
])('formats %d bytes as "%s"', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});

test('credits have two decimals and grouping', () => {
  expect([1_234_567_890, 500_000].map(formatCredits)).toEqual(['1,234.57', '0.50']);
});
