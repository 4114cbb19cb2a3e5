import { parseJson, setOwnField } from '#base/records.ts';

/** A row as a query reads it from a collection's table. */
export interface StoredRow {
  readonly id: string;
  readonly version: number;
  readonly data: string;
  /** Only selected for `allOwners` calls. */
  readonly owner_key?: string | null;
}

/** Columns override JSON fields of the same name, or a copied row would report the original's id. */
export function toRecord({ id, version, data, owner_key: owner }: StoredRow, select: readonly string[] = []) {
  const columns = {
    _id: id,
    _version: version,
    ...(owner !== undefined && { _owner: owner?.startsWith('u:') ? owner.slice(2) : null }),
  };
  const fields = (parseJson(data) ?? {}) as Record<string, unknown>;
  if (select.length === 0) return { ...columns, ...fields, ...columns };
  const record: Record<string, unknown> = { ...columns };
  for (const field of select) {
    if (Object.hasOwn(fields, field) && !Object.hasOwn(columns, field)) setOwnField(record, field, fields[field]);
  }
  return record;
}
