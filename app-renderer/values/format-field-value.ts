import { formatCurrency, formatDate, formatNumber } from '#platform/dsl/expression/library.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';

export type FieldFormat = 'text' | 'number' | 'currency' | 'date' | 'json';

const FORMATS: Readonly<Record<FieldFormat, (value: unknown) => unknown>> = {
  text: value => (typeof value === 'object' ? jsonText(value, '[object]') : value),
  number: formatNumber,
  currency: formatCurrency,
  date: formatDate,
  json: value => jsonText(value, toDisplayText(value), 2),
};

/** Formats a record's field for display. */
export const formatFieldValue = (value: unknown, format: FieldFormat = 'text'): string =>
  value === undefined || value === null || value === '' ? '—' : fieldText(FORMATS[format](value));

/** The text that shows a value, without the error of computed fractions, such as 10.360000000000001. */
export const fieldText = (value: unknown): string =>
  toDisplayText(typeof value === 'number' && !Number.isInteger(value) ? withoutError(value) : value);

/** An error stands behind zeros or nines. A time in microseconds, such as 1735425912.345601, has 16 digits of its own. */
function withoutError(value: number): number {
  const rounded = Number(value.toPrecision(15));
  return `${value}`.length - `${rounded}`.length > 2 ? rounded : value;
}

function jsonText(value: unknown, fallback: string, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent) ?? fallback;
  } catch {
    return fallback;
  }
}

/** Turns a field name into a label: "createdAt" and "created_at" become "Created At" and "Created at". */
export function readableName(field: string): string {
  const words = field.replace(/[_-]/g, ' ').replace(/([a-z])([A-Z])/g, '$1 $2');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
