import { expect, test } from 'vitest';
import { interpolateHexColor } from './color-scale.ts';

test.each([
  ['#000', '#fff', 10, 5, 'rgb(128, 128, 128)'],
  ['#000', ' F80 ', 10, 20, 'rgb(255, 136, 0)'],
  ['#102030', '#fff', 0, 5, 'rgb(16, 32, 48)'],
  ['teal', '#fff', 10, 5, 'teal'],
  ['#000', '#ffff', 10, 5, '#000'],
])('from %j to %j on a scale up to %d, %d is %s', (from, to, max, value, color) => {
  expect(interpolateHexColor(from, to, 0, max, value)).toBe(color);
});
