import { toDisplayText, toNumber } from '#platform/dsl/expression/values.ts';

/**
 * One key for each value of a column, such that `<` on the keys sorts the values. Missing values come last. The table
 * library's own comparison splits both texts at every call, which is too slow for thousands of rows.
 */
export function sortKeys(values: readonly unknown[]): readonly (string | number)[] {
  const hasText = values.some(value => typeof value === 'string' || Array.isArray(value));
  return hasText
    ? values.map(value => (value === undefined ? MISSING : naturalKey(toDisplayText(value))))
    : values.map(value => (value === undefined ? Number.POSITIVE_INFINITY : toNumber(value) || 0));
}

// These marks start and end the runs of a key, and sort in this order.
const [END, TEXT, NUMBER, MISSING] = ['\0', '\x01', '\x02', '\x03'];

/** Ignores case, and compares runs of digits by their value: first by their length, then digit by digit. */
const naturalKey = (text: string): string =>
  text
    .toLowerCase()
    .replace(/0*(\d+)|\D+/g, (run, digits?: string) =>
      digits ? NUMBER + String.fromCharCode(digits.length) + digits : TEXT + run + END,
    );
