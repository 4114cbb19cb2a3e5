// Pieces that the schemas of several sections share.
import { z } from 'zod';

/** Keeps every entry, whatever it holds. */
export const FreeMap = z.record(z.string(), z.unknown());

/** An optional field that never fails validation: an unknown value counts as absent. */
export function tolerant<Field extends z.ZodType>(field: Field) {
  return field.optional().catch(undefined);
}

/** An object with tolerant fields. `.catch()` leaves keys with the value undefined; this removes them. */
export function objectWithTolerant<Shape extends z.core.$ZodLooseShape>(shape: Shape) {
  return z.object(shape).overwrite(parsed => {
    const record = parsed as Record<string, unknown>;
    for (const key of Object.keys(record)) if (record[key] === undefined) delete record[key];
    return parsed;
  });
}
