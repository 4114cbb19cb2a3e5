/** Each field, item or number takes about this much, besides the texts. */
const VALUE_BYTES = 8;

/** Whether a value is longer than that as JSON, roughly. Stops looking as soon as it is. */
export function isLongerThan(bytes: number, value: unknown): boolean {
  let left = bytes;
  // Values are added while they are visited.
  const values = [value];
  for (const each of values) {
    if (typeof each === 'string' || each instanceof Uint8Array) left -= each.length;
    const inner = typeof each === 'object' && each !== null && left >= 0 ? Object.values(each) : [];
    left -= inner.length * VALUE_BYTES;
    if (left < 0) return true;
    for (const one of inner) values.push(one);
  }
  return false;
}
