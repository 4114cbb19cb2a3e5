import { expect, test } from 'vitest';
import { boundsPoints, readMapData, resolveMapColor } from './map-data.ts';

const here = { lat: 48.85, lng: 2.35 };

test.each([null, undefined, '', ' ', true, false, [], 'north', Number.POSITIVE_INFINITY, -181])(
  '%j is neither a coordinate nor a radius',
  value => {
    const data = readMapData({
      markers: [
        { lat: value, lng: 1 },
        { lat: 1, lng: value },
      ],
      regions: [{ center: here, radius: value }],
      lines: [{ points: [here, { lat: value, lng: value }] }],
    });
    expect(boundsPoints(data)).toEqual([]);
  },
);

test('layers may be JSON text, and a region with points and a radius is both shapes', () => {
  const region = { points: [here, { lat: 0, lng: 0 }], center: here, radius: '5' };
  const data = readMapData({ markers: ' [{"lat": " 48.85", "lng": 2.35}, 7]', regions: [region], lines: '[broken' });
  expect(data).toMatchObject({
    markers: [{ position: here }],
    polygons: [{ item: region }],
    circles: [{ radius: 5, item: region }],
    lines: [],
  });
});

test.each([
  ['48.85, 2.35', here],
  [here, here],
  ['48.85; 2.35', undefined],
  ['48.85,2.35,1', undefined],
  ['91,0', undefined],
  [',', undefined],
])('the centre %j is %j', (center, expected) => {
  expect(readMapData({ center }).center).toEqual(expected);
});

test('a circle spans more degrees of longitude the farther north it is', () => {
  const [north, , east] = boundsPoints(readMapData({ regions: [{ center: { lat: 60, lng: 0 }, radius: 1000 }] }));
  expect(north?.lat).toBeCloseTo(60.009, 4);
  expect(east?.lng).toBeCloseTo(0.018, 4);
});

test.each([
  ['warning', 'hsl(38 92% 50%)'],
  ['rgb(1, 2, 3)', 'rgb(1, 2, 3)'],
  ['red;x', 'theme'],
  ['primary', 'theme'],
  ['', 'theme'],
  [5, 'theme'],
])('the colour %j is drawn as %j', (color, expected) => {
  expect(resolveMapColor({ color }, 'theme')).toBe(expected);
});
