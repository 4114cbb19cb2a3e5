import { fieldAt, parseJson, recordsOf } from '#base/records.ts';

export interface Coordinate {
  readonly lat: number;
  readonly lng: number;
}

/** An element of a layer's list with all its fields. Click actions get it as `this`. */
export type MapItem = Readonly<Record<string, unknown>>;

interface Marker {
  readonly position: Coordinate;
  readonly item: MapItem;
}

interface PointItem {
  readonly points: Coordinate[];
  readonly item: MapItem;
}

interface Circle {
  readonly center: Coordinate;
  /** In metres. */
  readonly radius: number;
  readonly item: MapItem;
}

/** Everything that decides a map's layers and view. */
export interface MapData {
  readonly markers: readonly Marker[];
  readonly polygons: readonly PointItem[];
  readonly circles: readonly Circle[];
  readonly lines: readonly PointItem[];
  readonly center: Coordinate | undefined;
  readonly zoom: number | undefined;
}

/** A node's props with their templates resolved. */
interface MapValues extends Partial<Record<'markers' | 'regions' | 'lines' | 'center', unknown>> {
  readonly zoom?: number | undefined;
}

/** Skips items without usable coordinates. */
export function readMapData({ markers, regions, lines, center, zoom }: MapValues): MapData {
  const regionList = parseJsonArrayText(regions);
  return {
    markers: extractMarkers(parseJsonArrayText(markers)),
    polygons: extractPointItems(regionList),
    circles: extractCircles(regionList),
    lines: extractPointItems(parseJsonArrayText(lines)),
    center: parseCenter(center),
    zoom,
  };
}

const parseJsonArrayText = (value: unknown): unknown =>
  typeof value === 'string' && value.trim().startsWith('[') ? (parseJson(value.trim()) ?? value) : value;

const extractMarkers = (list: unknown): Marker[] =>
  recordsOf(list).flatMap(item => {
    const position = parseCoordinate(item);
    return position ? { position, item } : [];
  });

const extractPointItems = (list: unknown): PointItem[] =>
  recordsOf(list).flatMap(item => {
    const points = recordsOf(item.points).flatMap(point => parseCoordinate(point) ?? []);
    return points.length >= 2 ? { points, item } : [];
  });

const extractCircles = (list: unknown): Circle[] =>
  recordsOf(list).flatMap(item => {
    const center = parseCoordinate(item.center);
    const radius = readMeasure(item.radius);
    return center && Number.isFinite(radius) && radius > 0 ? { center, radius, item } : [];
  });

function parseCenter(value: unknown): Coordinate | undefined {
  if (typeof value !== 'string') return parseCoordinate(value);
  const [lat, lng, ...rest] = value.split(',');
  return rest.length === 0 ? parseCoordinate({ lat, lng }) : undefined;
}

function parseCoordinate(value: unknown): Coordinate | undefined {
  const lat = readMeasure(fieldAt(value, 'lat'));
  const lng = readMeasure(fieldAt(value, 'lng'));
  return Math.abs(lat) <= 90 && Math.abs(lng) <= 180 ? { lat, lng } : undefined;
}

/** Null, blank text and booleans give NaN. Read as 0, they would pin every row without a location at 0, 0. */
const readMeasure = (value: unknown): number =>
  typeof value === 'number' || (typeof value === 'string' && value.trim() !== '') ? Number(value) : Number.NaN;

/** The points that a view must include to show every item. */
export const boundsPoints = ({ markers, polygons, circles, lines }: MapData): Coordinate[] => [
  ...markers.map(({ position }) => position),
  ...[...polygons, ...lines].flatMap(({ points }) => points),
  ...circles.flatMap(circleBoundsPoints),
];

const METRES_PER_DEGREE = 111_320;

function circleBoundsPoints({ center: { lat, lng }, radius }: Circle): Coordinate[] {
  const latSpan = radius / METRES_PER_DEGREE;
  const lngSpan = latSpan / Math.max(Math.cos((lat * Math.PI) / 180), 0.01);
  return [
    { lat: lat + latSpan, lng },
    { lat: lat - latSpan, lng },
    { lat, lng: lng + lngSpan },
    { lat, lng: lng - lngSpan },
  ];
}

const TONE_COLORS = new Map([
  ['success', 'hsl(160 84% 39%)'],
  ['warning', 'hsl(38 92% 50%)'],
  ['destructive', 'hsl(0 84% 60%)'],
  ['info', 'hsl(217 91% 60%)'],
]);

export function resolveMapColor({ color }: MapItem, primary: string): string {
  if (typeof color !== 'string' || color === 'primary') return primary;
  return TONE_COLORS.get(color) ?? (/^[a-z\d#(),.%\s-]+$/i.test(color) ? color : primary);
}
