import { ownField } from '#base/records.ts';
import { toDisplayText, toNumber } from '#platform/dsl/expression/values.ts';

export interface SortCriterion {
  readonly field: string;
  readonly descending: boolean;
}

/** A stable sort by one or more fields. Keys are computed once for each row, not at every comparison. */
export function sortRows<Row extends { readonly value: object }>(
  rows: readonly Row[],
  criteria: readonly SortCriterion[],
): readonly Row[] {
  // The least significant field first: each later sort keeps the order of its ties.
  return criteria.reduceRight((ordered, { field, descending }) => {
    const keys = sortKeys(ordered.map(row => ownField(row.value, field)));
    const direction = descending ? -1 : 1;
    return ordered
      .map((row, index) => ({ row, key: keys[index] as SortKey }))
      .sort((a, b) => (a.key < b.key ? -direction : a.key === b.key ? 0 : direction))
      .map(({ row }) => row);
  }, rows);
}

type SortKey = string | number;

/** The first character of a text key. */
const RANKS = { text: 'a', number: 'b', missing: 'c' };

/** Keys that sort a column's values under `<`, with missing values last. */
function sortKeys(values: readonly unknown[]): readonly SortKey[] {
  const hasText = values.some(value => typeof value === 'string' || Array.isArray(value));
  return hasText
    ? values.map(value => (value === undefined ? RANKS.missing : naturalKey(toDisplayText(value))))
    : values.map(value => (value === undefined ? Number.POSITIVE_INFINITY : toNumber(value) || 0));
}

/**
 * The table library's alphanumeric order: case is ignored, and runs of digits compare by value, that is by their length
 * and then digit by digit. The NUL before a run ends the text before it, so that "a1" comes before "a b".
 */
function naturalKey(text: string): string {
  const rank = /^\d/.test(text) ? RANKS.number : RANKS.text;
  return `${rank}${text.toLowerCase()}`.replace(
    /0*(\d+)/g,
    (_, digits: string) => `\0${String.fromCharCode(digits.length)}${digits}`,
  );
}
