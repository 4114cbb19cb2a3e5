import { ownField } from '#base/records.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';

export interface SortCriterion {
  readonly field: string;
  readonly descending: boolean;
}

/**
 * A stable sort by one or more fields: numbers by value, then all else in the locale's order of texts. Empty cells are
 * last in either direction.
 */
export function sortRows<Row extends { readonly value: object }>(
  rows: readonly Row[],
  criteria: readonly SortCriterion[],
  locale?: string,
): readonly Row[] {
  const collator = new Intl.Collator(locale, { numeric: true });
  const compare = (a: SortKey, b: SortKey): number => {
    if (typeof a === 'number') return typeof b === 'number' ? a - b : -1;
    return typeof b === 'number' ? 1 : collator.compare(a, b);
  };
  // The least significant field first: each later sort keeps the order of its ties.
  return criteria.reduceRight((ordered, { field, descending }) => {
    const direction = descending ? -1 : 1;
    const values = ordered.map(row => ownField(row.value, field));
    // A Select, for one, stores a text where the first rows have a number.
    const hasNumbers = values.some(value => typeof value === 'number');
    return ordered
      .map((row, index) => ({ row, key: sortKey(values[index], hasNumbers) }))
      .sort((a, b) => Number(a.key === '') - Number(b.key === '') || direction * compare(a.key, b.key))
      .map(({ row }) => row);
  }, rows);
}

type SortKey = string | number;

function sortKey(value: unknown, readsNumbers: boolean): SortKey {
  const text = toDisplayText(value);
  const number = readsNumbers && text.trim() ? Number(text) : Number.NaN;
  return Number.isNaN(number) ? text : number;
}
