// Schemas for lists and maps from other programs, where one odd entry must not cost all the others.
import { z } from 'zod';

/** A missing, null or mistyped field reads as absent. */
export const lenient = <Value>(field: z.ZodType<Value>) => field.optional().catch(undefined);

/** Drops and logs malformed entries. */
export const validEntries = <Entry>(entry: z.ZodType<Entry>) =>
  z.array(z.unknown()).transform(list => keepValid(entry, list.entries()).map(([, value]) => value));

/** The same for a list that may be missing or mistyped, which reads as empty. */
export const lenientList = <Entry>(entry: z.ZodType<Entry>) => validEntries(entry).catch([]);

/** Like `validEntries`, for the values of a map. */
export const validValues = <Value>(value: z.ZodType<Value>) =>
  z.record(z.string(), z.unknown()).transform(map => Object.fromEntries(keepValid(value, Object.entries(map))));

function keepValid<Key, Value>(schema: z.ZodType<Value>, entries: Iterable<[Key, unknown]>): [Key, Value][] {
  const valid: [Key, Value][] = [];
  const faults: string[] = [];
  for (const [key, value] of entries) {
    const { success, data, error } = schema.safeParse(value);
    if (success) valid.push([key, data]);
    else faults.push(`${key}: ${z.prettifyError(error)}`);
  }
  if (faults.length > 0) console.warn(`Ignored ${faults.length} malformed entries, the first at ${faults[0]}`);
  return valid;
}
