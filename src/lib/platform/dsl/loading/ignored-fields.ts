// Finds what validation drops without an issue, so that the writer of a document learns of a misspelled field.
import { z } from 'zod';
import { ownField, recordOf } from '#base/records.ts';
import { AppSpecSchema } from '../document/app-spec.ts';
import { nearest } from '../primitives/nearest.ts';
import { defOf } from './schema-inspection.ts';

type Schema = z.core.$ZodType;

/** One line for each field of a valid document that has no effect. */
export const ignoredFields = (document: unknown): string[] => ignoredIn(z.object(AppSpecSchema.fields), document, []);

function ignoredIn(schema: Schema, value: unknown, path: readonly string[]): string[] {
  const def = defOf(schema);
  switch (def.type) {
    case 'lazy':
      // Unlike `def.getter()`, this doesn't build the schema again.
      return ignoredIn((schema as z.core.$ZodLazy)._zod.innerType, value, path);
    case 'optional':
    case 'nullable':
    case 'default':
      return ignoredIn(def.innerType, value, path);
    case 'catch':
      if (!z.core.safeParse(def.innerType, value).success)
        return [`${path.join('.')} is ignored: this value is unknown`];
      return ignoredIn(def.innerType, value, path);
    case 'union': {
      const option = optionFor(def, value);
      return option ? ignoredIn(option, value, path) : [];
    }
    case 'array':
      return (value as unknown[]).flatMap((item, index) => ignoredIn(def.element, item, [...path, `${index}`]));
    case 'record':
      return Object.entries(recordOf(value)).flatMap(([key, item]) => ignoredIn(def.valueType, item, [...path, key]));
    case 'object':
      return Object.entries(recordOf(value)).flatMap(([key, item]) => {
        const field = ownField(def.shape, key);
        return field ? ignoredIn(field, item, [...path, key]) : describe([...path, key].join('.'), key, def.shape);
      });
    default:
      return [];
  }
}

/** Trying the options of a discriminated union would validate a whole page once for each component type. */
function optionFor(union: z.core.$ZodUnionDef | z.core.$ZodDiscriminatedUnionDef, value: unknown): Schema | undefined {
  if (!('discriminator' in union)) return union.options.find(option => z.core.safeParse(option, value).success);
  const { discriminator, options } = union;
  const kind = recordOf(value)[discriminator];
  return options.find(option => option._zod.propValues?.[discriminator]?.has(kind as string));
}

function describe(path: string, written: string, fields: object): string {
  const names = Object.keys(fields);
  const meant = nearest(written, names);
  return `${path} is ignored: ${meant ? `did you mean "${meant}"?` : `the fields here are ${names.join(', ')}`}`;
}
