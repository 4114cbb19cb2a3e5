import { fieldAt, isPlainRecord } from '#base/records.ts';

/**
 * Structural sharing for refetched data: returns `next`, reusing the rows of `previous` that have the same `_id` and
 * equal fields, or `previous` itself if nothing has changed. Components skip what keeps its identity.
 */
export function keepEqualRows<Data>(previous: unknown, next: Data): Data {
  if (!Array.isArray(previous) || !Array.isArray(next)) return isEqualJson(previous, next) ? (previous as Data) : next;
  const byId = new Map(previous.map(row => [fieldAt(row, '_id'), row]));
  const rows = next.map((row, index) => {
    const id = fieldAt(row, '_id');
    const previousRow = id === undefined ? previous[index] : byId.get(id);
    return isEqualJson(previousRow, row) ? previousRow : row;
  });
  const unchanged = rows.length === previous.length && rows.every((row, index) => row === previous[index]);
  return (unchanged ? previous : rows) as Data;
}

/** Field order counts, because KeyValue and Table show fields in that order. */
function isEqualJson(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => isEqualJson(item, b[index]));
  }
  if (!isPlainRecord(a) || !isPlainRecord(b)) return false;
  const keys = Object.keys(a);
  return isEqualJson(keys, Object.keys(b)) && keys.every(key => isEqualJson(a[key], b[key]));
}
