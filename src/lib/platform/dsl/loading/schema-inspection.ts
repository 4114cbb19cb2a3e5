// Introspects Zod schemas, so that what can be derived from a schema is never written twice.
import type { z } from 'zod';

/** The schema's own definition record. */
export const defOf = (schema: z.core.$ZodType) => (schema as z.core.$ZodTypes)._zod.def;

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
