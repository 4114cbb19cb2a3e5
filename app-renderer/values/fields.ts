import { ownField } from '#base/records.ts';

/** Returns the named field or, without a name, the first non-empty candidate field. */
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
