import { ownField } from '#base/records.ts';

/** The field of that name, or without a name the first of the candidates that holds anything. */
export function pickField(
  record: Readonly<Record<string, unknown>>,
  field: string | undefined,
  candidates: readonly string[],
): unknown {
  if (field !== undefined) return ownField(record, field);
  return candidates
    .map(name => ownField(record, name))
    .find(value => value !== undefined && value !== null && value !== '');
}
