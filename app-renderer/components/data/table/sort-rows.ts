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
    return ordered
      .map(row => ({ row, key: sortKey(ownField(row.value, field)) }))
      .sort((a, b) => Number(a.key === '') - Number(b.key === '') || direction * compare(a.key, b.key))
      .map(({ row }) => row);
  }, rows);
}

type SortKey = string | number;

const sortKey = (value: unknown): SortKey =>
  typeof value === 'number' && !Number.isNaN(value) ? value : toDisplayText(value);
