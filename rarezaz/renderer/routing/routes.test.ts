/*
 * Checks two pure conversions with tables: a route to its screen, and a hex colour to an HSL
 * triplet.
 */
import { expect, test } from 'vitest';
import { hexToHslTriplet } from '../appearance/accent-color.ts';
import { builderRoute, screenFor } from './routes.ts';

const launcher = { kind: 'launcher' };

// Ids are decoded while `key` keeps the encoded segments. `%zz` matches the app pattern and then
// fails to decode, so it ends at the launcher like an unmatched route.
test.each([
  ['/app/a%20b/s/s%2F1', { kind: 'app', appId: 'a b', sessionId: 's/1', key: 'a%20b:s%2F1' }],
  ['/app/x', { kind: 'app', appId: 'x', sessionId: undefined, key: 'x:' }],
  ['/build/a%20b', { kind: 'builder', appId: 'a b', sessionId: undefined, key: 'a%20b:' }],
  [builderRoute('x', 's/2'), { kind: 'builder', appId: 'x', sessionId: 's/2', key: 'x:s%2F2' }],
  ['/', launcher],
  ['/app/', launcher],
  ['/app/x/', launcher],
  ['/app/x/s/', launcher],
  ['/app/%zz', launcher],
  ['/elsewhere', launcher],
])('%s', (route, screen) => {
  expect(screenFor(route)).toEqual(screen);
});

// For `0a84ff`, the largest and smallest channels are 255 and 10, so lightness is 265 / 510,
// rounded to 52%.
test.each([
  ['ff0000', '0 100% 50%'],
  ['#0a84ff', '210 100% 52%'],
  ['007AFFFF', '211 100% 50%'],
  [' 3b82f6 ', '217 91% 60%'],
  ['808080', '0 0% 50%'],
  ['#ff00ff', '300 100% 50%'],
  ['#fff', null],
  ['red', null],
])('converts the colour %s', (color, triplet) => {
  expect(hexToHslTriplet(color)).toBe(triplet);
});
