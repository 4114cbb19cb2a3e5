/*
 * Turns the untyped rows of a geocoding response into matches with finite coordinates, and
 * recognises an error body that means the place is unknown. Each row goes through one conversion
 * that drops it when either coordinate is unusable, so bad rows use up none of the limit.
 */
import { fieldAt, isPlainRecord, textOf } from '#base/records.ts';

export interface GeocodeMatch {
  readonly name: string;
  readonly lat: number;
  readonly lng: number;
  readonly type: string;
  readonly importance?: number;
}

/** The first `limit` valid matches of a response. */
export function parseUpstream(rows: readonly unknown[], limit: number): GeocodeMatch[] {
  const matches: GeocodeMatch[] = [];
  for (const row of rows) {
    if (matches.length === limit) break;
    const match = isPlainRecord(row) ? toMatch(row) : undefined;
    if (match) matches.push(match);
  }
  return matches;
}

function toMatch(row: Readonly<Record<string, unknown>>): GeocodeMatch | undefined {
  const [lat, lng, importance] = [row.lat, row.lon, row.importance].map(toNumber);
  if (lat === undefined || lng === undefined) return undefined;
  const type = typeof row.type === 'string' ? row.type : textOf(row.class);
  return { name: textOf(row.display_name), lat, lng, type, ...(importance !== undefined && { importance }) };
}

function toNumber(value: unknown): number | undefined {
  // Number('') and Number('  ') are 0, so a blank string is left as a string and ends up undefined
  // instead of as a coordinate on the equator.
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

/** Some services report an unknown place as an error. */
export function isUnableToGeocodeBody(body: unknown): boolean {
  return textOf(fieldAt(body, 'error')).toLowerCase().includes('unable to geocode');
}
