// A drawn street map for previews, which load no tiles. Positions are fractions of the map's width and height.
import { clamp } from '#base/clamp.ts';
import type { ThemePalette } from '#platform/dsl/document/app-theme.ts';
import { hslToHex } from '../blocks/sample-data.ts';

// biome-ignore format: reads as a table
const MAP_PIN_LAYOUTS = {
  scattered: [[0.27, 0.36], [0.58, 0.28], [0.42, 0.62], [0.8, 0.48], [0.14, 0.58], [0.68, 0.72]],
  route: [[0.08, 0.6], [0.26, 0.34], [0.45, 0.58], [0.63, 0.3], [0.8, 0.52], [0.93, 0.28]],
} as const;

/** City blocks lie on this grid of [start, length]; the last one of the first row is a park. */
// biome-ignore format: reads as a table
const BLOCKS = {
  columns: [[0.03, 0.14], [0.22, 0.2], [0.47, 0.16], [0.68, 0.28]],
  rows: [[0.05, 0.14], [0.27, 0.2], [0.55, 0.16]],
} as const;
/**
 * Index into the lots, which are listed row by row with four columns each, so 3 is the last lot of
 * the first row. Changing the number of columns means changing this too.
 */
const PARK_INDEX = 3;

/**
 * Keeps the coordinates and path strings short: 21.76 becomes 21.8.
 */
const oneDecimal = (value: number): number => Math.round(value * 10) / 10;

/**
 * Ground, blocks, roads and pins follow the hue of the theme, while water and park keep fixed
 * hues, so they still read as blue and green under any theme.
 */
function mapColors({ hue, appearance }: ThemePalette) {
  const isDark = appearance === 'dark';
  // Anything other than 'dark' gets the light colors.
  return {
    ground: isDark ? hslToHex(hue, 14, 15) : hslToHex(hue, 25, 95),
    block: isDark ? hslToHex(hue, 12, 19) : hslToHex(hue, 18, 90),
    water: isDark ? hslToHex(205, 35, 24) : hslToHex(205, 60, 87),
    park: isDark ? hslToHex(140, 25, 21) : hslToHex(130, 38, 86),
    road: isDark ? hslToHex(hue, 10, 30) : '#ffffff',
    pin: hslToHex(hue, 65, isDark ? 60 : 45),
    pinOutline: isDark ? '#101010' : '#ffffff',
  };
}

/** The shapes of a `Canvas`, with two to six numbered pins. */
export function buildMapPlaceholderShapes(
  palette: ThemePalette,
  pinCount: number,
  { w, h }: { w: number; h: number },
  isRoute = false,
): Record<string, string | number>[] {
  // Shapes are computed in the units of `w` and `h`; the helpers below turn fractions into them.
  const colors = mapColors(palette);
  const x = (fraction: number) => oneDecimal(fraction * w);
  const y = (fraction: number) => oneDecimal(fraction * h);
  const point = (xFraction: number, yFraction: number) => `${x(xFraction)} ${y(yFraction)}`;
  const road = (x1: number, y1: number, x2: number, y2: number, strokeWidth: number) => ({
    kind: 'line',
    x1,
    y1,
    x2,
    y2,
    stroke: colors.road,
    strokeWidth,
  });

  // Starts and lengths scale alike, since a fraction of the width is a length as well as a
  // position. The row-first order is what `PARK_INDEX` relies on.
  const lots = BLOCKS.rows.flatMap(([top, height]) =>
    BLOCKS.columns.map(([left, width]) => ({ kind: 'rect', x: x(left), y: y(top), w: x(width), h: y(height) })),
  );
  // An open curve from the left edge to the right at about 0.8 of the height. The water shape
  // below closes it through the two bottom corners.
  const shore = `M ${point(0, 0.82)} C ${point(0.2, 0.76)} ${point(0.36, 0.9)} ${point(0.55, 0.84)} S ${point(0.85, 0.74)} ${point(1, 0.8)}`;
  // Each layout has six positions, so nine items still give six pins, and one item gives two.
  const pins = MAP_PIN_LAYOUTS[isRoute ? 'route' : 'scattered'].slice(0, clamp(pinCount, 2, 6));
  // For 240 by 64 this starts "M 19.2 38.4 L 62.4 21.8". At least two pins are needed for a line,
  // which the clamp ensures.
  const route = `M ${pins.map(([xFraction, yFraction]) => point(xFraction, yFraction)).join(' L ')}`;
  // A twentieth of the shorter side, but at least 4 so that the number stays readable: 160 by 120
  // gives 6, while 240 by 64 would give 3 and is raised to 4.
  const r = Math.max(4, Math.round(Math.min(w, h) * 0.05));
  const label = { kind: 'text', fontSize: oneDecimal(1.1 * r), anchor: 'middle', fill: '#ffffff' };

  // Listed from back to front, so the order matters: roads over water, the route over roads, pins
  // on top. `toSpliced` returns a copy, which leaves the park in `lots` for the next entry. The
  // roads run in the middle of the gaps between blocks; 0.195 lies halfway between 0.17, where the
  // first column ends, and 0.22.
  return [
    { kind: 'rect', x: 0, y: 0, w, h, fill: colors.ground },
    ...lots.toSpliced(PARK_INDEX, 1).map(lot => ({ ...lot, rx: 1.5, fill: colors.block })),
    { ...lots[PARK_INDEX], rx: 3, fill: colors.park },
    { kind: 'path', d: `${shore} L ${w} ${h} L 0 ${h} Z`, fill: colors.water },
    ...[0.195, 0.445, 0.655].map((at, index) => road(x(at), 0, x(at), y(0.8), index === 1 ? 2.4 : 1.4)),
    ...[0.23, 0.51].map((at, index) => road(0, y(at), w, y(at), index === 1 ? 2.4 : 1.4)),
    ...(isRoute ? [{ kind: 'path', d: route, stroke: colors.pin, strokeWidth: 1.6, fill: 'none' }] : []),
    ...pins.flatMap(([xFraction, yFraction], index) => [
      {
        kind: 'circle',
        cx: x(xFraction),
        cy: y(yFraction),
        r,
        fill: colors.pin,
        stroke: colors.pinOutline,
        strokeWidth: 1.2,
      },
      { ...label, x: x(xFraction), y: oneDecimal(y(yFraction) + 0.38 * r), text: String(index + 1) },
    ]),
  ];
}
