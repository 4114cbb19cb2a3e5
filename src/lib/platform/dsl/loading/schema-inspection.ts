// Introspects Zod schemas, so that what can be derived from a schema is never written twice.
import type { z } from 'zod';

/** The schema's own definition record. */
export const defOf = (schema: z.core.$ZodType) => (schema as z.core.$ZodTypes)._zod.def;

/** Looks a schema up in a table that may hold the one from which `.describe()` has copied it. */
export function entryOf<Entry>(table: ReadonlyMap<z.core.$ZodType, Entry>, schema: z.core.$ZodType): Entry | undefined {
  for (let at: z.core.$ZodType | undefined = schema; at; at = at._zod.parent) {
    const entry = table.get(at);
    if (entry !== undefined) return entry;
  }
  return undefined;
}

/** The schemas directly inside one, each with the step that leads to it, if any. */
export function innerSchemas(schema: z.core.$ZodType): (readonly [z.core.$ZodType, string?])[] {
  const def = defOf(schema);
  switch (def.type) {
    case 'optional':
    case 'nullable':
    case 'default':
    case 'readonly':
    case 'catch':
      return [[def.innerType]];
    case 'pipe':
      return [[def.in]];
    case 'array':
      return [[def.element, '*']];
    case 'record':
      return [[def.valueType, '**']];
    case 'union':
      return def.options.map(option => [option]);
    case 'object':
      return Object.entries(def.shape).map(([name, field]) => [field, name]);
    default:
      return [];
  }
}
